// Finds the browser that the journeys drive, and installs it where that can be done without asking.
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import path from 'node:path';

// The first has no window at all, and drives the journeys in less time than a whole browser.
const names = [
  'chromium-headless-shell',
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'chrome',
];
const elsewhere = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
];

export function find_chromium() {
  if (process.env.CHROMIUM) return process.env.CHROMIUM;
  const folders = (process.env.PATH ?? '').split(path.delimiter);
  const places = names.flatMap(name => folders.map(folder => path.join(folder, name)));
  return [...places, ...elsewhere].find(file => existsSync(file));
}

/** Older releases have no shell of its own. */
function install(name, options) {
  try {
    execFileSync('apt-get', ['install', '-y', '-qq', '--no-install-recommends', name], options);
  } catch {
    console.log(`${name} could not be installed`);
  }
}

export function ensure_chromium() {
  const found = find_chromium();
  if (found) return found;
  if (process.getuid?.() === 0 && existsSync('/etc/debian_version')) {
    console.log('Installing Chromium...');
    const options = {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    };
    try {
      execFileSync('apt-get', ['update', '-qq'], options);
      for (const name of ['chromium-headless-shell', 'chromium'])
        if (!find_chromium()) install(name, options);
    } catch {
      // Said below.
    }
  }
  const installed = find_chromium();
  if (installed) return installed;
  console.error('The browser tests need Chromium: install it, or set CHROMIUM to the path of its program.');
  process.exit(1);
}
