/*
 * Shows the menu object from `ContextMenuContext` as a list of entries in a bottom card. The card
 * is open while the menu has a `target_element`. Both components read the same context object, so
 * nothing is passed between them, and closing is a call on that object.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useRef } from 'react';
import { StyleSheet, View, type ViewStyle } from 'react-native';
import { ContextMenuContext } from '../../../core';
import { arrow_keys, focus_within } from '../../host/keys';
import { palette } from '../../ui';
import { BottomCard } from './bottom-card';
import { Item } from './selection-item';

const Entries = observer(() => {
  const menu = useContext(ContextMenuContext);
  const entries = useRef<View>(null);
  // The empty list runs this once per mount, when the ref is already set.
  useEffect(() => focus_within(entries.current, 'menuitem'), []);
  // Labels serve as React keys, so they must differ within one menu.
  return (
    <View ref={entries} role="menu" {...arrow_keys('menuitem')}>
      {menu.options.map(option => (
        <Item
          key={option.label}
          role="menuitem"
          item={option}
          rec_name="label"
          classname={option.classname}
          label_classname={option.label_classname}
          item_style={[styles.item, option.style as ViewStyle]}
          onPress={() => {
            // Close the menu first, because the action may open another window.
            menu.close();
            // An option without an action only closes the menu.
            option.action?.();
          }}
        />
      ))}
    </View>
  );
});

/** The app's context menu, mounted once. Any component opens it through `ContextMenuContext`. */
export const CustomContextMenu = observer(() => {
  const menu = useContext(ContextMenuContext);
  return (
    <BottomCard
      open={!!menu.target_element}
      title={`${(menu.title ?? '').slice(0, 100)}...`}
      onClose={() => menu.close()}
    >
      <Entries />
    </BottomCard>
  );
});

const styles = StyleSheet.create({
  item: { borderWidth: 0, borderBottomWidth: 0, borderColor: palette.white, paddingLeft: 5 },
});
