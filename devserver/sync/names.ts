/*
 * Derives the database name and the sync token from a user's id: user 7 has `person_7` and
 * `sync-7`.
 */
import type { User } from '../data/users.ts';

export const database_of = (user: User) => `person_${user.id}`;
export const sync_token = (user: User) => `sync-${user.id}`;
