import { downloadFile, readFile } from '../../expr/common/files';
import { is_set } from '../../expr/common/is-set';
import { read_json } from '../../expr/common/json';
import { environment } from '../../expr/environment';
import { evalExpr, filled_text, find_value } from '../../expr/templates';
import type { Screen } from '../../screens/screen/screen';
import { long_timeout } from '../../session/connection/timeout';
import { is_object } from '../../session/requests/answers';
import { Failure, plain_answer, tell_failure } from '../../session/requests/failures';
import { ask, is_download } from '../../session/requests/reading';
import { is_session_over } from '../../session/session-owner';
import type { DownloadedFile, RequestArgs } from '../../session/types';
import type { Record } from '../record/record';
import type { Action } from './action';
import { run_on_server } from './run';

/** Shows the message until the request ends. */
export async function with_progress<Answer>(
  screen: Screen,
  message: string,
  request: Promise<Answer>,
): Promise<Answer> {
  const progress = screen.notifications.addSnack({ message, persistant: true });
  return request.finally(() => progress.remove());
}

/** Requests a file that the user waits for. False if there is none, or if the user has signed out meanwhile. */
export async function request_file(
  screen: Screen,
  message: string,
  path: string,
  args: RequestArgs,
): Promise<DownloadedFile | false> {
  const options = { blob: true, tell: true, timeout: long_timeout };
  const request = ask(screen.connection, path, args, is_download, options);
  const answer = await with_progress(screen, message, request);
  return !(answer instanceof Failure) && !is_session_over(screen) && answer;
}

/** Gives the file to the host's handler as it came. Without a handler, a browser downloads it. */
export async function give_to_host(screen: Screen, file: DownloadedFile, filename: string): Promise<unknown> {
  if (screen.fileHandler) return screen.fileHandler(file);
  return environment() === 'web' && downloadFile(await readFile(file), filename);
}

/** What an export contains if no records are selected: all that the list has found, on every page. */
export const export_range = (screen: Screen): RequestArgs => ({
  ...screen.get_search_args(),
  ...screen.search_state,
});

/** Asks for the selected records by id only. They may be on another page, or no longer match the search. */
const chosen = ({ search_state }: Screen, records: readonly Record[]): RequestArgs => ({
  ...search_state,
  current_search: [],
  search: [],
  action_params: [],
  active_ids: records.map(({ id }) => id),
});

export async function export_data(
  action: Action,
  records: readonly Record[],
): Promise<DownloadedFile | false> {
  const { screen } = action;
  const args = {
    ...(records.length ? chosen(screen, records) : export_range(screen)),
    action_id: action.id,
    origin_action_id: screen.action_id || '',
  };
  const file = await request_file(screen, 'Exportación en curso...', '/data/export', args);
  if (!file) return false;
  await give_to_host(screen, file, screen.title);
  screen.notifications.addSnack({ message: 'Descarga Completa' });
  return file;
}

/** A value may hold one id, a list of ids, or the text of such a list. */
function ids_of(value: unknown): unknown[] {
  const list = read_json(value);
  if (Array.isArray(list)) return list;
  return is_set(value) ? [value] : [];
}

/** A text in quotes, or a template outside quotes, perhaps in the brackets of a list. */
const part_of_json = /"(?:[^"\\]|\\.)*"|(\[\s*)?\{([^\s{}":,]+)\}(\s*\])?/g;

/**
 * Fills the values of the last record into a template of JSON. In quotes, a value is part of a text. Outside them it
 * keeps its type, so that 0, false and an empty field stay valid JSON.
 */
function report_data(template: string, records: readonly Record[], ids: unknown[]): unknown {
  const record = records.at(-1);
  if (!template || !record) return {};
  const values = { ...record.get_all_values(), ids };
  const fill = (part: string, open = '', path = '', close = '') => {
    if (!path) return JSON.stringify(filled_text(evalExpr(values, JSON.parse(part))));
    const found = find_value(values, path);
    const value = read_json(found) ?? found ?? null;
    const json = JSON.stringify(value);
    return Array.isArray(value) && open && close ? json : open + json + close;
  };
  return JSON.parse(template.replace(part_of_json, fill));
}

export async function print_report(
  action: Action,
  records: readonly Record[],
  { return_data = false }: { return_data?: boolean },
): Promise<unknown> {
  const { screen, report_ids } = action;
  const ids = report_ids ? records.flatMap(record => ids_of(record.get_value(report_ids))) : [];
  const args = { action_id: action.id, ids, data: report_data(action.report_data, records, ids) };
  const path = '/actions/report';
  const message = 'Reporte en progreso...';
  if (action.send_to_queue) {
    const answer = await with_progress(screen, message, run_on_server(screen, 'report', 'GET', path, args));
    if (is_session_over(screen)) return;
    if (return_data) return plain_answer(answer);
    if (is_object(answer) && answer.queued) {
      const told = String(answer.message || 'Reporte enviado a la cola de impresión');
      screen.notifications.addSnack({ message: told });
      screen.deselect_done(records);
    } else if (!(answer instanceof Failure)) tell_failure(screen, 'uncertain');
    return;
  }
  const file = await request_file(screen, message, path, args);
  if (!file) return;
  const filename = action.report_filename || file.filename || 'Report';
  if (return_data) return { data: file.data, filename };
  return give_to_host(screen, file, filename);
}
