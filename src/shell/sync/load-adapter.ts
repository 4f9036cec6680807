/** Loads the PouchDB constructor on first use, because only sessions that work offline need its code. */
export async function loadAdapter() {
  return (await import('../../host/database')).Documents;
}

/** Opens the app's own database, which is separate from those of sessions. */
export async function loadDb() {
  const Documents = await loadAdapter();
  return new Documents('brimora.db');
}
