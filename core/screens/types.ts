import type { Domain, Json } from '../expr/types';

/** The server's description of a view. A route is a shortened one. */
export interface ViewDefinition {
  id: number | string;
  type: string;
  model?: string;
  title?: string;
  [key: string]: Json;
}

/** Carried in route parameters and in screen addresses. */
export interface SearchState {
  current_search?: Domain | string;
  action_id?: number | string | false;
  action_params?: Json;
  order?: [field: string, direction: 'ASC' | 'DESC'][];
  group_by?: string[];
  [key: string]: Json;
}
