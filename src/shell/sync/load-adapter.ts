/** The local document store's constructor; the session's offline store asks for it once. */
export async function loadAdapter(): Promise<undefined> {
  return undefined;
}
