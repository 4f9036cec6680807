/** What the device needs before the first component is drawn. */
import '../host/random';
import { UIManager } from 'react-native';
import { registerNativeStore } from '../../core';
import { hold_splash } from '../host/splash';
import { storage } from '../host/storage';

hold_splash();
registerNativeStore(storage);
// Only older Androids offer the switch; elsewhere layout animations are always on.
UIManager?.setLayoutAnimationEnabledExperimental?.(true);
