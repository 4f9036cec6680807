import type { Connection } from '../connection/connection';

export const GOOGLE_PORTAL_OPERATIONS = Object.freeze({
  DRIVE_LIST_CHILD_FOLDERS: 'drive.list_child_folders',
  DRIVE_GET_FOLDER_METADATA: 'drive.get_folder_metadata',
});

interface GooglePortalCall {
  operation: string;
  /** The id of the record that holds the credentials. */
  credentialId: number | string;
  payload?: unknown;
}

/** Lets the server carry out the operation, so that the credentials stay there. */
export async function postGooglePortalOperation(
  connection: Pick<Connection, 'dispatch'> | null | undefined,
  { operation, credentialId, payload }: GooglePortalCall,
): Promise<unknown> {
  if (!connection?.dispatch) return { error: 'No connection' };
  const body = { operation, credential_id: credentialId, payload: payload ?? {} };
  return connection.dispatch('POST', '/google/operation', body);
}
