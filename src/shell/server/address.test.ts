import { expect, test } from 'vitest';
import { normalizeMobileApiBase, validateMobileApiBase } from './address';

const unclear = 'Invalid URL (include http:// or https://)';

test.each([
  ['blanks and one slash around it', '  HTTPS://Sales.Example.com:8443/ ', 'https://Sales.Example.com:8443'],
  ['two slashes at the end', 'http://host//', 'http://host'],
  ['an address in brackets', 'http://[::1]:5001', 'http://[::1]:5001'],
  ['nothing', '   ', { error: 'Enter your server URL' }],
  ['no scheme', 'sales.example.com', { error: unclear }],
  ['a scheme alone', 'http://', { error: unclear }],
  ['another scheme', 'ftp://host', { error: 'Use http:// or https://' }],
  ['a user name', 'https://ana:secret@host', { error: 'User info in URLs is not supported' }],
  ['a colon without a port', 'http://host:', { error: unclear }],
  ['a blank inside', 'http://my host', { error: unclear }],
  ['a path', 'http://host/app', { error: 'Enter only the server address (no path after the host)' }],
  ['a query', 'http://host?x=1', { error: 'Enter only the server address (no path after the host)' }],
])('reads a server address with %s', (_case, typed, expected) => {
  const answer = validateMobileApiBase(normalizeMobileApiBase(typed));
  expect(answer.ok ? answer.origin : { error: answer.error }).toEqual(expected);
});
