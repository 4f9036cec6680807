import './environment';
import './style.css';
import * as React from 'react';
import { createRoot } from 'react-dom/client';
import { Boundary } from '../core/providers/boundary';
import { AppRoot, InjectContext, NavigationContext, register_web_components } from '../core/web';
import { useAddress } from './address';
import { BasePrompt, TouchedRecordsList } from './conversation';
import { DropDown, Paper } from './kit';
import { Pages } from './pages';
import { View_ } from './view';

// Components of custom views are loaded at run time, and find React as a global.
Object.assign(globalThis, { React });
register_web_components({ BasePrompt, TouchedRecordsList, DropDown, Paper, View_ });

const connection_info = { api_path: '/app/v1' };

function Host() {
  const { navigation, ...place } = useAddress();
  return (
    <NavigationContext.Provider value={navigation}>
      <AppRoot connection_info={connection_info}>
        <InjectContext />
        {/* A component of a view that fails while it goes away has no boundary of its own any more. */}
        <Boundary subject={place.visit} instead={() => <Pages {...place} />}>
          <Pages {...place} />
        </Boundary>
      </AppRoot>
    </NavigationContext.Provider>
  );
}

createRoot(document.getElementById('root')!).render(<Host />);
