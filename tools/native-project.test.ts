/*
 * Generates the native projects once with Expo's prebuild, in a temporary folder that holds copies
 * of its inputs, and then checks the text of the generated files. The tests read these files and
 * change nothing, so their order doesn't matter. The last test needs no generated project: it
 * compiles a module of Expo with the app's Babel configuration. Paths of the sources are relative,
 * so the tests must run from the repository's root.
 */
import { execFile } from 'node:child_process';
import { cpSync, mkdtempSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { createRequire } from 'node:module';
import os from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';

const folder = mkdtempSync(path.join(os.tmpdir(), 'native-project-'));
const read = (file: string) => readFileSync(path.join(folder, file), 'utf8');

beforeAll(async () => {
  // `app.json` names tools/native-project.cjs, so the plugin must lie at the same relative path in
  // the copy.
  for (const file of ['app.json', 'package.json', 'src/assets', 'tools/native-project.cjs'])
    cpSync(file, path.join(folder, file), { recursive: true });
  // The plugin's `require('expo/config-plugins')` resolves through this link. Windows needs an
  // absolute target for a junction.
  symlinkSync(path.resolve('node_modules'), path.join(folder, 'node_modules'), 'junction');
  const env = { ...process.env, EXPO_OFFLINE: '1', EXPO_NO_TELEMETRY: '1', CI: '1' };
  const expo = path.resolve('node_modules/expo/bin/cli');
  // `--no-install` matters because node_modules is a link: an installation would write into the
  // repository's own packages.
  await promisify(execFile)(process.execPath, [expo, 'prebuild', '--no-install'], { cwd: folder, env });
});
// Removes the link to node_modules, but not the packages behind it.
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test('Android asks for no more than the app uses, and keeps its records on the phone', () => {
  const manifest = read('android/app/src/main/AndroidManifest.xml');
  // Captures the name and the rest of the tag: `<uses-permission
  // android:name="android.permission.CAMERA"/>` gives "CAMERA" and "/".
  const asked = [...manifest.matchAll(/<uses-permission android:name="android\.permission\.(\w+)"([^>]*)/g)];
  const names = asked.filter(([, , rest]) => !rest!.includes('tools:node="remove"')).map(([, name]) => name);
  // The whole list must match, so a permission that a new package adds fails here.
  expect(names.sort()).toEqual([
    'CAMERA',
    'INTERNET',
    'READ_EXTERNAL_STORAGE',
    'READ_MEDIA_IMAGES',
    'READ_MEDIA_VISUAL_USER_SELECTED',
    'VIBRATE',
    'WRITE_EXTERNAL_STORAGE',
  ]);
  // The build merges the manifests of packages into this one, and they ask for permissions that the app doesn't need.
  const refused = asked.filter(([, , rest]) => rest!.includes('tools:node="remove"')).map(([, name]) => name);
  expect(refused).toEqual(expect.arrayContaining(['RECORD_AUDIO', 'SYSTEM_ALERT_WINDOW']));
  expect(manifest).toContain('android:allowBackup="false"');
  expect(manifest).toContain('android:dataExtractionRules="@xml/no_backup"');
  expect(manifest).not.toContain('fullBackupContent');
  // One match for the cloud backup and one for the move to another phone.
  expect(
    read('android/app/src/main/res/xml/no_backup.xml').match(/domain="database" path="\."/g),
  ).toHaveLength(2);
  // Servers in a company's network often have no certificate, so plain HTTP must work.
  expect(manifest).toContain('android:usesCleartextTraffic="true"');
  expect(read('android/app/src/main/res/values/strings.xml')).toMatch(/user_interface_style[^>]*>light</);
});

test('Android keeps the screen and its unsaved edits when a keyboard connects or the text size changes', () => {
  const [, changes] = read('android/app/src/main/AndroidManifest.xml').match(/configChanges="([^"]*)/)!;
  // "keyboard", "keyboardHidden" and "orientation" aren't in the plugin's own list: they show that
  // it adds to the generated changes and doesn't replace them.
  expect(changes!.split('|')).toEqual(
    expect.arrayContaining([
      'keyboard',
      'keyboardHidden',
      'navigation',
      'orientation',
      'fontScale',
      'density',
    ]),
  );
});

test('the offline store is built for large memory pages', () => {
  const gradle = read('android/build.gradle');
  expect(gradle).toContain('project.name.endsWith("op-sqlite")');
  expect(gradle).toContain('-DANDROID_SUPPORT_FLEXIBLE_PAGE_SIZES=ON');
  expect(read('android/gradle.properties')).toContain('excludes=**/libcrsqlite.so,**/libsqlite_vec.so');
});

test('no answer of the server is written to a file, and no backup of an iPhone has the records', () => {
  const on_android = read('android/app/src/main/java/app/bworkspace/mobile/MainApplication.kt');
  // The builder without a context makes a client without a cache.
  expect(on_android).toMatch(
    /setOkHttpClientFactory \{\s+[\w.]+\.createClientBuilder\(\)\.build\(\)\s+\}[\s\S]*loadReactNative\(this\)/,
  );
  const on_ios = read('ios/BWorkspaceMobile/AppDelegate.swift');
  // The pattern also demands the order: the cache without disk space must be set before React
  // Native starts.
  expect(on_ios).toMatch(
    /URLCache\.shared = URLCache\([^)]*diskCapacity: 0,[^)]*\)[\s\S]*factory\.startReactNative/,
  );
  expect(on_ios).toMatch(/applicationDidEnterBackground[\s\S]*isExcludedFromBackup = true/);
});

test('iOS asks for the camera and photos alone, and says what for', () => {
  const plist = read('ios/BWorkspaceMobile/Info.plist');
  const asked = [...plist.matchAll(/<key>(NS\w+UsageDescription)<\/key>\s*<string>([^<]*)/g)];
  // Nothing is sorted here, so the order of the keys in Info.plist counts too.
  expect(asked.map(([, name]) => name)).toEqual([
    'NSCameraUsageDescription',
    // For "Save Image" in the sheet that shares a photo.
    'NSPhotoLibraryAddUsageDescription',
    'NSPhotoLibraryUsageDescription',
  ]);
  for (const [, name, question] of asked) {
    expect(question).toMatch(/^To (attach|save)/);
    // Each question needs a Spanish text under the same key, such as `NSCameraUsageDescription =
    // "Para`.
    expect(read('ios/BWorkspaceMobile/Supporting/es.lproj/InfoPlist.strings')).toContain(`${name} = "Para`);
  }
  // Otherwise iOS opens its own photo picker behind the app's gallery.
  expect(plist).toMatch(/PHPhotoLibraryPreventAutomaticLimitedAccessAlert<\/key>\s*<true/);
  expect(plist).toMatch(/NSAllowsArbitraryLoads<\/key>\s*<true/);
  // If this key were present, iOS would ignore NSAllowsArbitraryLoads, and plain HTTP would fail
  // for servers outside the local network.
  expect(plist).not.toContain('NSAllowsLocalNetworking');
  expect(plist).toMatch(/UIUserInterfaceStyle<\/key>\s*<string>Light/);
});

test('the app asks the server by the phone’s own fetch', async () => {
  // Babel is a dependency of Expo.
  const { transformFileAsync } = createRequire(import.meta.url)('@babel/core');
  const file = path.resolve('node_modules/expo/src/winter/runtime.native.ts');
  // Babel passes this to the presets, which can then choose their transforms as for Metro's
  // Android bundle.
  const caller = { name: 'metro', bundler: 'metro', platform: 'android', isNodeModule: true };
  const built = await transformFileAsync(file, { configFile: path.resolve('babel.config.js'), caller });
  expect(built.code).toMatch(/useRnFetch ?= ?true/);
});
