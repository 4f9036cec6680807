import { environment } from '../../expr/environment';
import type { Screen } from '../../screens/screen/screen';
import { Failure } from '../../session/requests/failures';
import { is_text, object_with, optional } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_session_over } from '../../session/session-owner';
import type { RequestArgs } from '../../session/types';

const is_web_address = (url: string) => /^https?:\/\//i.test(url.trim());

const has_address = object_with<{ url?: string }>({ url: optional(is_text) });

/** Asks the server for an address outside the app and opens it. Returns the address, or false. */
export async function open_server_link(
  screen: Screen,
  path: string,
  args: RequestArgs,
): Promise<string | false> {
  const { connection, notifications } = screen;
  // A browser only opens a window during the press itself, so open it before the request.
  const in_browser = environment() === 'web';
  const opened = in_browser ? window.open('', '_blank') : null;
  try {
    const answer = await write(screen, 'POST', path, args, has_address);
    if (is_session_over(screen)) {
      opened?.close();
      return false;
    }
    const url = answer instanceof Failure ? '' : answer.url;
    if (!url || (in_browser && !is_web_address(url))) {
      opened?.close();
      // Any other refusal came with the server's own words, which have been shown.
      if (!(answer instanceof Failure) || answer.error === 'refused')
        notifications.addSnack({ message: 'No se pudo generar el enlace a SAO.', level: 'error' });
      return false;
    }
    if (opened) {
      opened.opener = null;
      opened.location.href = url;
    } else if (in_browser) window.open(url, '_blank', 'noopener,noreferrer');
    else if (connection.linkOpener) connection.linkOpener(url);
    else return false;
    return url;
  } catch (error) {
    opened?.close();
    throw error;
  }
}
