// Finds the browser for the journeys in e2e/, and installs it if that needs no password.
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import path from 'node:path';

// The shell without a window comes first: the journeys run faster in it than in a whole browser.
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

/** A failure isn't fatal: older Debian releases lack the headless shell, and then the whole browser is tried. */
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
      // Reported below.
    }
  }
  const installed = find_chromium();
  if (installed) return installed;
  console.error('The browser tests need Chromium: install it, or set CHROMIUM to the path of its program.');
  process.exit(1);
}
