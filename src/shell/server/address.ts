type CheckedAddress = { ok: true; origin: string } | { ok: false; error: string };

export const local_server = 'http://localhost:5001';
export const hosted_server = 'https://app.example.com';

const unclear = 'Invalid URL (include http:// or https://)';

export function normalizeMobileApiBase(value: unknown): string {
  return String(value ?? '')
    .trim()
    .replace(/\/$/, '');
}

/** Checks an address that the user has typed. Returns the server's origin, or what is wrong with the address. */
export function validateMobileApiBase(text: string): CheckedAddress {
  const refuse = (error: string): CheckedAddress => ({ ok: false, error });
  if (!text) return refuse('Enter your server URL');
  const parts = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]*)([/?#][\s\S]*)?$/i.exec(text);
  if (!parts) return refuse(unclear);
  const scheme = parts[1].toLowerCase();
  const authority = parts[2];
  const rest = parts[3];
  if (scheme !== 'http' && scheme !== 'https') return refuse('Use http:// or https://');
  if (!authority) return refuse(unclear);
  if (authority.includes('@')) return refuse('User info in URLs is not supported');
  if (!/^(\[[0-9a-f:]+\]|[a-z0-9._-]+)(:\d+)?$/i.test(authority)) return refuse(unclear);
  if (rest && rest !== '/') return refuse('Enter only the server address (no path after the host)');
  return { ok: true, origin: `${scheme}://${authority}` };
}
