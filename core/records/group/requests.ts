/*
 * Builds the arguments of a request that counts records, taken from the model, order and search
 * state of a screen. Optional keys are added only when the screen has something for them.
 */
import { environment } from '../../expr/environment';
import type { RequestArgs } from '../../session/types';
import type { RecordGroup } from '../record-group';

/** Null if there is nothing to count. */
export function count_args({ screen }: RecordGroup): RequestArgs | null {
  // Count just the rows that the list can show, because its pages end at this number.
  const { search, custom_filter } = screen.get_search_args();
  const args: RequestArgs = {
    view_id: screen.id,
    search,
    order: screen.order,
    model: screen.model,
    count: true,
    environment: environment(),
  };
  if (screen.context) args._view_context = screen.context;
  if (custom_filter) args.custom_filter = custom_filter;
  if (screen.base_domain) args.base_domain = screen.base_domain;
  if (screen.base_domain_search?.length) args.base_domain_search = JSON.stringify(screen.base_domain_search);
  // Only an explicit `false` switches the text search off, so a screen that leaves the setting
  // undefined still sends its text.
  if (screen.free_text_search !== false && screen.search_text) args.search_text = screen.search_text;
  const domain = screen.field_instance ? screen.field_instance.get_domain() : undefined;
  if (domain?.empty) return null;
  // Uses the same key as the filter of the search above, so the field's filter takes its place.
  if (domain?.custom_filter) args.custom_filter = JSON.stringify(domain.custom_filter);
  if (!screen.headless) {
    args.action_id = screen.action_id || '';
    args.action_params = screen.action_params;
  }
  return args;
}
