import { environment } from '../expr/environment';
import type { Domain } from '../expr/types';
import type { Screen } from '../screens/screen/screen';
import type { SearchState, ViewDefinition } from '../screens/types';
import type { Connection } from '../session/connection/connection';
import { translated } from '../session/language/translated';
import { address_of } from '../session/navigation/screen-names';
import { add_screen } from '../session/open-screens/add-screen';
import { same_id } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import { PLAN_VIEW_KEY } from './sessions';
import type { ChatEntryClick, ChatScreen, ConversationEntry } from './types';

/** The conversation in which a link was pressed. In the chat inbox, `screen` is an object that can't open views. */
interface LinkContext {
  connection: Connection;
  screen?: ChatScreen;
}

const has_views = (screen?: ChatScreen): screen is Screen => !!screen?.modal_childs;
const filter_name = (link: ConversationEntry) => link.summary || 'AI Filter';
const names_record = (link: ConversationEntry) => link.record_id !== null && link.record_id !== undefined;

/**
 * Whether a link would run code or open a local file. Browsers ignore blanks and control characters in a scheme, so
 * they are removed first.
 */
const runs_code = (url: string) =>
  /^(javascript|data|vbscript|blob|file):/i.test(url.replace(/[\u0000-\u0020]/g, ''));

/** Encodes a filter for the `_custom_filter` parameter of an address. */
function filter_text(domain: Domain): string {
  const bytes = new TextEncoder().encode(JSON.stringify(domain));
  return btoa(String.fromCharCode(...bytes))
    .replace(/\+/g, '-')
    .replace(/\//g, '_')
    .replace(/=+$/, '');
}

/** The app's address of the view that a link names, with the link's record or filter. */
function own_address({ routes }: Connection, link: ConversationEntry): string | undefined {
  const route = routes.find(({ id }) => same_id(id, link.target_view_id));
  if (!route) return undefined;
  const path = address_of(routes, route);
  if (names_record(link)) return `${path}?id==;${link.record_id}`;
  return Array.isArray(link.domain) && link.domain.length
    ? `${path}?_custom_filter=${filter_text(link.domain)}`
    : path;
}

/** Opens a link in a new browser tab, or on the phone through the host's `linkOpener`. False if it can't be opened. */
export function openTab(link: ConversationEntry | null | undefined, context: LinkContext): boolean {
  const { connection } = context;
  // Agents send the address of a list without its filter, so the address is built here from the view and the filter.
  const is_complete = !!link?.url && (!!link.external || !/^\/[^?]*$/.test(link.url));
  const url = (!is_complete && link && own_address(connection, link)) || link?.url;
  if (!url || runs_code(url)) return false;
  if (environment() === 'web') {
    globalThis.open?.(url, '_blank', 'noopener');
    return true;
  }
  const { linkOpener } = connection;
  return typeof linkOpener === 'function' && linkOpener(url, link) !== false;
}

export function buildModalSearch(link: ConversationEntry): SearchState {
  const { record_id, domain } = link;
  if (names_record(link)) return { current_search: [['id', '=', record_id]], action_params: [] };
  if (!Array.isArray(domain) || !domain.length) return { current_search: [], action_params: [] };
  return {
    current_search: [],
    action_params: [],
    custom_filter: domain,
    custom_filter_name: filter_name(link),
  };
}

function open_modal(screen: Screen, view: ViewDefinition, search: SearchState): Screen | false {
  const opened = add_screen(screen.modal_childs, view, {
    search,
    set_active: true,
    modal: true,
    parent: screen,
    initialize_fields: true,
    initialize_actions: true,
    initialize_data: true,
    context: {},
  });
  if (opened) opened.set_modal_attrs({ modal_target: 'modal', modal_attrs: {} });
  return opened;
}

export async function openViewModal(
  context: LinkContext,
  link: ConversationEntry,
): Promise<Screen | boolean> {
  const { screen, connection } = context;
  if (!has_views(screen)) return openTab(link, context);
  if (!link.target_view_id) return false;
  try {
    const view = await connection.ensureRouteDefinition(link.target_view_id);
    if (!view) return openTab(link, context);
    return open_modal(screen, view, buildModalSearch(link)) || true;
  } catch (error) {
    console.warn('view_link open_modal failed', error);
    return openTab(link, context);
  }
}

export function applyHere({ screen }: LinkContext, link: ConversationEntry): boolean {
  if (!screen) return false;
  const domain: Domain | null | undefined = names_record(link) ? [['id', '=', link.record_id]] : link.domain;
  if (domain?.length && screen.apply_smart_filter) {
    screen.apply_smart_filter({ domain, id: -1, name: filter_name(link) });
    return true;
  }
  if (!screen.do_search) return false;
  in_background(screen.do_search());
  return true;
}

export async function handleViewLinkAction(
  context: LinkContext,
  link: ChatEntryClick,
): Promise<Screen | boolean> {
  const opened = await follow(context, link);
  if (!opened) tell_dead_link(context.connection);
  return opened;
}
async function follow(context: LinkContext, link: ChatEntryClick): Promise<Screen | boolean> {
  if (link.view_link_action === 'open_tab') return openTab(link, context);
  // A form shows one record, which may hold edits, so the link's records open in a dialog over it.
  const is_on_form = link.view_link_action === 'apply_here' && context.screen?.single_record;
  if (link.view_link_action === 'open_modal' || is_on_form) return openViewModal(context, link);
  return link.view_link_action === 'apply_here' && applyHere(context, link);
}
/** Tells the user that an action which an agent offered doesn't work in this conversation. */
export function tell_dead_action({ locale, notifications }: Connection) {
  notifications.addSnack({ message: translated(locale, "This can't be done here."), level: 'warning' });
}
export function tell_dead_link({ locale, notifications }: Connection) {
  notifications.addSnack({ message: translated(locale, "This link can't be opened."), level: 'warning' });
}

interface PlanOptions {
  screen?: ChatScreen;
  connection?: Connection;
  plan_id?: number | string | null;
  view_key?: string | null;
  onError?: (message: string) => void;
}

/** Shows a plan in a dialog over the screen. Gives the plan's screen, or null after `onError`. */
export async function openPlanModal({
  screen,
  connection,
  plan_id,
  view_key,
  onError,
}: PlanOptions): Promise<Screen | false | null> {
  const key = view_key || PLAN_VIEW_KEY;
  const fail = (message: string, error?: unknown) => {
    if (error) console.error(`[openPlanModal] ${message}`, error);
    else console.warn(`[openPlanModal] ${message}`);
    onError?.(message);
    return null;
  };
  if (!plan_id) return fail('No plan id to open.');
  if (!has_views(screen) || !connection) return fail('No screen available to open the plan on.');
  try {
    const route = connection.getRouteDefinitionByKey(key);
    if (!route) return fail(`Plan view "${key}" is not configured yet (no menu route with that key).`);
    const view = await connection.ensureRouteDefinition(route.id);
    if (!view) return fail(`Plan view "${key}" could not be loaded.`);
    return open_modal(screen, view, { current_search: [['id', '=', plan_id]], action_params: [] });
  } catch (error) {
    return fail('Could not open the plan record.', error);
  }
}
