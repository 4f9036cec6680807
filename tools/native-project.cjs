// What the generated projects need beyond the plugins of the packages. `app.json` names this file.
const { mkdirSync, writeFileSync } = require('node:fs');
const path = require('node:path');
const {
  AndroidConfig,
  withAndroidManifest,
  withAppDelegate,
  withDangerousMod,
  withMainApplication,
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

/** Puts code before a line of the generated app, once. */
function insert({ modResults }, line, code) {
  const { contents } = modResults;
  if (!contents.includes(line)) throw new Error(`The generated app has no line "${line.trim()}"`);
  if (!contents.includes(code)) modResults.contents = contents.replace(line, () => code + line);
}

/**
 * By default, Android and iOS also write the server's answers to files, unencrypted, and iOS the session's token with
 * them. The files would outlast the session. Both parts also delete what earlier versions have left.
 */
const android_requests = `    com.facebook.react.modules.network.OkHttpClientProvider.setOkHttpClientFactory {
      com.facebook.react.modules.network.OkHttpClientProvider.createClientBuilder().build()
    }
    java.io.File(cacheDir, "http-cache").deleteRecursively()
`;
const ios_requests = `    URLCache.shared.removeAllCachedResponses()
    URLCache.shared = URLCache(memoryCapacity: 4_000_000, diskCapacity: 0, directory: nil)
`;

/** The databases and opened files aren't encrypted. An iPhone makes its backups while the app is in the background. */
const ios_backups = `  public override func applicationDidEnterBackground(_ application: UIApplication) {
    super.applicationDidEnterBackground(application)
    let folders: [FileManager.SearchPathDirectory] = [.libraryDirectory, .documentDirectory]
    for folder in folders.flatMap({ FileManager.default.urls(for: $0, in: .userDomainMask) }) {
      let items = try? FileManager.default.contentsOfDirectory(at: folder, includingPropertiesForKeys: nil)
      for var item in items ?? [] {
        var values = URLResourceValues()
        values.isExcludedFromBackup = true
        try? item.setResourceValues(values)
      }
    }
  }

`;

function without_traces(config) {
  const on_android = withMainApplication(config, mod => {
    insert(mod, '    loadReactNative(this)\n', android_requests);
    return mod;
  });
  return withAppDelegate(on_android, mod => {
    insert(mod, '    let delegate = ReactNativeDelegate()\n', ios_requests);
    insert(mod, '  // Linking API\n', ios_backups);
    return mod;
  });
}

module.exports = config => without_traces(with_large_pages(without_restarts(without_backups(config))));
