import { environment } from '../../expr/environment';
import type { Screen } from '../../screens/screen/screen';
import { failedAtNetwork, isRecord, refusalOf } from '../../session/answers';
import { tellNetworkFailure } from '../../session/network-failure';
import type { RequestArgs } from '../../session/types';

const is_web_address = (url: string) => /^https?:\/\//i.test(url.trim());

/** Asks the server for an address outside the app and opens it. Answers the address, or false. */
export async function open_server_link(
  screen: Screen,
  path: string,
  args: RequestArgs,
): Promise<string | false> {
  const { connection, notifications } = screen;
  // A browser only opens a window in answer to the press itself, so it opens before the request.
  const in_browser = environment() === 'web';
  const opened = in_browser ? window.open('', '_blank') : null;
  try {
    const answer = await connection.dispatch('POST', path, args);
    const url = isRecord(answer) && typeof answer.url === 'string' ? answer.url : '';
    if (!url || (in_browser && !is_web_address(url))) {
      opened?.close();
      tellNetworkFailure(connection, answer);
      if (!failedAtNetwork(answer)) {
        const message = refusalOf(answer) || 'No se pudo generar el enlace a SAO.';
        notifications.addSnack({ message, level: 'error' });
      }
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
