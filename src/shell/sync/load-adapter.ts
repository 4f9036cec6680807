/** The document database's constructor. Its code is read only where a session works offline. */
export async function loadAdapter() {
  return (await import('../../host/database')).Documents;
}

/** A database of the app's own, apart from those of sessions. */
export async function loadDb() {
  const Documents = await loadAdapter();
  return new Documents('brimora.db');
}
