import { at_most } from '../../expr/common/at-most';
import { NativeStorage, scopedStorageKey } from '../storage';

/**
 * Many servers answer a plain-HTTP address only with a redirect to HTTPS. For a password or a token that is too late,
 * because the redirected request has already carried it in clear text. So the app first sends a request without
 * secrets, and sends all others to the address that has answered.
 *
 * The connection keeps the plain address, because the device stores drafts and unsent files under it.
 */

const storage = new NativeStorage();
/** By plain-HTTP origin: the origin that answers for it. */
const answering = new Map<string, string>();

const origin_of = (address: string) => /^https?:\/\/[^/?#]+/i.exec(address)?.[0] ?? '';
const host_of = (origin: string) => origin.replace(/^https?:\/\/|:\d+$/gi, '').toLowerCase();

/** Asks a server for its sign-in form, which needs no session. `origin` is set if it has redirected to HTTPS. */
export async function ask_server(server: string, signal: AbortSignal, request = fetch) {
  const asked = origin_of(server);
  const is_plain = /^http:/i.test(asked);
  const key = scopedStorageKey('brimora_https_address', asked);
  // Once a server has redirected to HTTPS, only HTTPS is used. The sign-in page of a network can answer plain HTTP.
  const known = is_plain && (await storage.getItem(key));
  const path = '/app/v1/auth/login_view?lang=en';
  const { status, url = '' } = await request((known || server) + path, { method: 'GET', signal });
  const found = known || origin_of(url || server);
  // A redirect to another host may lead to the sign-in page of a network. It says nothing about the server.
  if (host_of(found) !== host_of(asked)) return { status };
  const is_secured = is_plain && /^https:/i.test(found);
  answering.set(asked, is_secured ? found : asked);
  if (!is_secured) return { status };
  if (!known) await storage.setItem(key, found);
  return { status, origin: found };
}

/** Checks in progress, by origin. Each gives whether it was answered. */
const checks = new Map<string, Promise<boolean>>();
/** Milliseconds. A check that takes longer may be lost. The requests that wait for it then send their own. */
const longest_check = 4000;

/** The first requests of a session start together, and share one check. Its answer counts even if it is late. */
async function check(asked: string, signal: AbortSignal): Promise<void> {
  const other = checks.get(asked);
  if (other && (await at_most(longest_check, other))) return;
  const own = ask_server(asked, signal);
  const answered = own.then(
    () => true,
    () => false,
  );
  checks.set(asked, answered);
  void at_most(longest_check, answered).then(() => checks.delete(asked));
  const late = async () => (await other) || (await own);
  await Promise.race([own, late()]);
}

/** The address to which a request must be sent: on plain HTTP only if the server doesn't redirect it to HTTPS. */
export async function over_https(address: string, signal: AbortSignal): Promise<string> {
  const asked = origin_of(address);
  if (!/^http:/i.test(asked)) return address;
  if (!answering.has(asked)) await check(asked, signal);
  return (answering.get(asked) ?? asked) + address.slice(asked.length);
}

/** Called when a server has redirected a request. It may have begun to do so just now, so the next request asks first. */
export const ask_again = (address: string) => answering.delete(origin_of(address));
