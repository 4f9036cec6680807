import { ask_server } from '../connection/over-https';
import { normalizeUrl } from './saved-servers';

export const DEFAULT_PROBE_TIMEOUT_MS = 8000;

export type ProbeResult =
  /** `origin` is the server's HTTPS address, if the given one redirects to it. */
  { ok: true; status: number; origin?: string } | { ok: false; reason: 'empty' | 'timeout' | 'unreachable' };

interface ProbeOptions {
  timeoutMs?: number;
  fetchImpl?: typeof fetch;
}

/** Whether a server answers at this address. Any HTTP answer counts. Never rejects. */
export async function probeServer(
  address: string | null | undefined,
  { timeoutMs = DEFAULT_PROBE_TIMEOUT_MS, fetchImpl = globalThis.fetch }: ProbeOptions = {},
): Promise<ProbeResult> {
  const server = normalizeUrl(address);
  if (!server) return { ok: false, reason: 'empty' };
  if (!fetchImpl) return { ok: true, status: 0 };
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), timeoutMs);
  try {
    return { ok: true, ...(await ask_server(server, abort.signal, fetchImpl)) };
  } catch {
    // Each platform has its own error for an aborted request, so this looks at the signal.
    return { ok: false, reason: abort.signal.aborted ? 'timeout' : 'unreachable' };
  } finally {
    clearTimeout(timer);
  }
}

export function probeErrorMessage(result?: ProbeResult | null): string {
  if (!result || result.ok) return '';
  if (result.reason === 'empty') return 'Enter your server URL';
  if (result.reason === 'timeout') {
    return 'The server took too long to respond. Check the URL and your connection.';
  }
  return "Couldn't reach this server. Check the URL and your connection.";
}
