// What the generated Android project needs beyond the plugins of the packages. `app.json` names this file.
const { mkdirSync, writeFileSync } = require('node:fs');
const path = require('node:path');
const {
  AndroidConfig,
  withAndroidManifest,
  withDangerousMod,
  withProjectBuildGradle,
} = require('expo/config-plugins');

const domains = ['root', 'file', 'database', 'sharedpref', 'external'];
const nothing = domains.map(domain => `    <exclude domain="${domain}" path="."/>`).join('\n');
const rules = `<?xml version="1.0" encoding="utf-8"?>
<data-extraction-rules>
  <cloud-backup>
${nothing}
  </cloud-backup>
  <device-transfer>
${nothing}
  </device-transfer>
</data-extraction-rules>
`;

/** From Android 12 on, `allowBackup` no longer covers the move to another phone. */
function without_backups(config) {
  const named = withAndroidManifest(config, mod => {
    const [application] = mod.modResults.manifest.application;
    application.$['android:dataExtractionRules'] = '@xml/no_backup';
    return mod;
  });
  return withDangerousMod(named, [
    'android',
    mod => {
      const folder = path.join(mod.modRequest.platformProjectRoot, 'app/src/main/res/xml');
      mkdirSync(folder, { recursive: true });
      writeFileSync(path.join(folder, 'no_backup.xml'), rules);
      return mod;
    },
  ]);
}

/**
 * Changes of the device that React Native handles while the app runs. For all others, Android restarts the screen, which
 * discards unsaved edits. "navigation" changes when a keyboard or a scanner connects.
 */
const handled_changes = [
  'navigation',
  'touchscreen',
  'fontScale',
  'fontWeightAdjustment',
  'density',
  'colorMode',
  'locale',
  'layoutDirection',
];
const without_restarts = config =>
  withAndroidManifest(config, mod => {
    const { $: activity } = AndroidConfig.Manifest.getMainActivityOrThrow(mod.modResults);
    const changes = activity['android:configChanges'].split('|');
    activity['android:configChanges'] = [...new Set([...changes, ...handled_changes])].join('|');
    return mod;
  });

/** Phones with memory pages of 16 KB load no library that was linked for 4 KB. */
const page_sizes = `
// The offline store's library doesn't ask for this by itself.
subprojects { project ->
  if (project.name.endsWith("op-sqlite")) {
    project.plugins.withId("com.android.library") {
      project.android.defaultConfig.externalNativeBuild.cmake.arguments "-DANDROID_SUPPORT_FLEXIBLE_PAGE_SIZES=ON"
    }
  }
}
`;
const with_large_pages = config =>
  withProjectBuildGradle(config, mod => {
    mod.modResults.contents += page_sizes;
    return mod;
  });

module.exports = config => with_large_pages(without_restarts(without_backups(config)));
