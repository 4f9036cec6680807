/** The snippet with which a template uses a file of a package. */
export function reference_for(import_name: string, kind: string, path?: string | null): string {
  const name = import_name || '<import_name>';
  if (!path) return `@${name}`;
  const place = `@${name}/${path}`;
  const lower = path.toLowerCase();
  if (lower.endsWith('.css')) {
    return `{{ include_css('${kind === 'css' && path === 'styles.css' ? `@${name}` : place}') }}`;
  }
  if (/\.html?$/.test(lower)) {
    // Looks at the file name without its folders: 'pages/layout_a.html' is a layout,
    // 'layout/a.html' is not.
    const is_layout = lower.slice(lower.lastIndexOf('/') + 1).startsWith('layout');
    return is_layout ? `{% extends '${place}' %}` : `{% import '${place}' as ${name} %}`;
  }
  if (lower.startsWith('sections/')) return `{"file": "${place}"}`;
  if (lower.startsWith('data/') || /\.(json|csv|txt)$/.test(lower)) return `{{ read_asset('${place}') }}`;
  return `{{ asset('${place}') }}`;
}
