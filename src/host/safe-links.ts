/** Schemes that run code, or show content with the app's own rights. */
const refused = /^(javascript|data|vbscript|blob|file):/i;

/** Whether a link may be opened. Browsers ignore blanks and control characters in a scheme, so the check does, too. */
export function may_open(url: unknown): url is string {
  if (typeof url !== 'string') return false;
  const plain = url.replace(/[\u0000-\u0020]/g, '');
  return /^[a-z][a-z0-9+.-]*:/i.test(plain) && !refused.test(plain);
}
