/** Connects the core with the device. Must run before the first component is rendered. */
import '../host/random';
import { UIManager } from 'react-native';
import { register_native_store, register_texts } from '../../core';
import { kept_forms } from '../../core/screens/kept-forms';
import { session_services } from '../../core/session/services';
import { rooms_spanish } from '../chat/rooms/texts.es';
import { chat_spanish } from '../chat/texts.es';
import { delete_opened_files } from '../host/files';
import { hold_splash } from '../host/splash';
import { storage } from '../host/storage';
import { is_typing } from '../ui/interruption';
import { is_window_open } from '../ui/open-windows';
import { offline_spanish } from './sync/texts.es';
import { spanish } from './texts.es';

hold_splash();
Object.assign(session_services, { is_typing, is_window_open, delete_opened_files, kept_forms });
register_native_store(storage);
register_texts('es', { ...spanish, ...chat_spanish, ...rooms_spanish, ...offline_spanish });
// React Native's old architecture on Android needs this for layout animations. Elsewhere it does nothing.
UIManager?.setLayoutAnimationEnabledExperimental?.(true);
