/*
 * Asks the server for the definitions of a view's fields and checks that the answer is a list of
 * objects with an id. The result is either that list or a Failure, so callers must tell them
 * apart.
 */
import { environment } from '../expr/environment';
import type { Screen } from '../screens/screen/screen';
import type { Failure } from '../session/requests/failures';
import { ask, description, is_id, list_of, object_with } from '../session/requests/reading';
import type { FieldDefinition } from './types';

const is_fields = description(list_of(object_with<FieldDefinition>({ id: is_id })));

/** Reads the view's current fields from the server. */
export function read_stored_fields({ connection, id, model }: Screen): Promise<FieldDefinition[] | Failure> {
  const args = { view_id: id, search: [], pivot_values: {}, model, environment: environment() };
  return ask(connection, '/view/fields', args, is_fields);
}
