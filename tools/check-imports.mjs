// Checks the direction of imports between folders. Imports of types are free. Biome checks for cycles.
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';

const core_order = ['expr', 'session', 'offline', 'records', 'fields', 'screens'];
const later_core = ['notifications', 'providers', 'web-kit', 'agents', 'views', 'design', 'builder'];

/** The number of a file's layer. A file may import values of its own layer and of lower ones. */
function layer(file) {
  const [top, folder] = file.split('/');
  if (top === 'core') {
    const place = core_order.indexOf(folder);
    if (place >= 0) return place;
    return later_core.includes(folder) ? 5 : 6;
  }
  if (top === 'src') return folder === 'ui' || folder === 'host' ? 7 : 8;
  return 9;
}

function refused(from, to) {
  if (/(\.test|\/testing)\.tsx?$/.test(from)) return false;
  if (from.startsWith('core/') && !to.startsWith('core/')) return true;
  if (/^src\/(ui|host)\//.test(from)) return !/^src\/(ui|host|assets)\//.test(to);
  if (from.startsWith('src/') && !/^(src|core)\//.test(to)) return true;
  if (from.startsWith('browser/') && !/^(browser|core)\//.test(to)) return true;
  return layer(to) > layer(from);
}

const files = ['core', 'src', 'browser', 'devserver']
  .flatMap(top => readdirSync(top, { recursive: true }).map(name => `${top}/${name}`))
  .filter(name => /\.tsx?$/.test(name));

const import_text = /^\s*(?:import|export)\s+(?!type\b)(?:[^'";]*?\sfrom\s+)?['"](\.[^'"]+)['"]/gm;

function target(from, name) {
  const base = path.posix.join(path.posix.dirname(from), name);
  const tries = [base, `${base}.ts`, `${base}.tsx`, `${base}/index.ts`, `${base}/index.tsx`];
  return tries.find(file => existsSync(file) && statSync(file).isFile());
}

const graph = new Map();
const faults = [];
for (const file of files) {
  const targets = new Set();
  for (const [, name] of readFileSync(file, 'utf8').matchAll(import_text)) {
    const to = target(file, name);
    if (!to) {
      if (!/\.\w+$/.test(name)) faults.push(`${file}: nothing at ${name}`);
      continue;
    }
    if (refused(file, to)) faults.push(`${file} may not import ${to}`);
    targets.add(to);
  }
  graph.set(file, targets);
}

// The phone never shows the editors nor the components that need a page, so its bundle must not contain them.
const browser_only = /^core\/(builder|design|web-kit)\//;
const phone = new Set(['src/index.ts']);
for (const file of phone) for (const to of graph.get(file) ?? []) phone.add(to);
for (const file of phone)
  if (browser_only.test(file)) faults.push(`the phone app reaches ${file}, which is for browser hosts`);

if (faults.length) {
  console.error([...new Set(faults)].join('\n'));
  process.exit(1);
}
console.log(`imports: ${files.length} files, one way`);
