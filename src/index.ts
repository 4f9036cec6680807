import './shell/environment';
import './shell/set-up';
import { registerRootComponent } from 'expo';
import { AppRegistry } from 'react-native';
import { App } from './shell/app';

const app_name = { name: 'BWorkspaceMobile', displayName: 'BWorkspaceMobile' };

AppRegistry.registerComponent(app_name.name, () => App);
// The generated Android and iOS projects, and the page of the browser build, start the app by Expo's own name for it.
registerRootComponent(App);
