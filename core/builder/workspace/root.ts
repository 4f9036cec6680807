import { computed, observable, runInAction } from 'mobx';
import type { Connection } from '../../session/connection/connection';
import { Failure } from '../../session/requests/failures';
import { latest_only } from '../../session/requests/latest';
import { reason_of } from '../expect-answer';
import { CodePackage } from '../files/package';
import { path_of } from '../files/paths';
import { type FilesView, WorkingCopy } from '../files/working-copy';
import { parseRootKey, urlPrefixFor, type WorkspaceRootKey } from './roots';

export const unknown_root = (key: WorkspaceRootKey) => `Unknown workspace root ${key}`;

/** The files of a root that was opened in the workspace. For an invalid key there is only an error. */
export class WorkspaceRoot {
  readonly copy: WorkingCopy;
  @observable accessor loading = false;
  @observable accessor error: string | null = null;
  @observable accessor loaded = false;
  private readonly listings = latest_only();

  constructor(
    readonly key: WorkspaceRootKey,
    connection: Connection,
    view: FilesView,
  ) {
    const root = parseRootKey(key);
    const path = root && `${urlPrefixFor(root.kind)}/${root.id}`;
    this.copy = new WorkingCopy(new CodePackage(connection, path), view);
    if (!root) this.error = unknown_root(key);
  }

  @computed get files(): readonly string[] {
    return this.copy.listing.files.map(path_of);
  }
  @computed get dirs(): readonly string[] {
    return this.copy.listing.folders.map(path_of);
  }

  /**
   * Loads the list of files. If that fails, `ensure` creates the root's code on the server: a model may not have any
   * yet.
   */
  async list(ensure: () => Promise<boolean>): Promise<void> {
    if (!this.copy.exists) return;
    const is_latest = this.listings();
    runInAction(() => {
      this.loading = true;
      this.error = null;
    });
    let listing = await this.copy.list();
    let error = 'Could not list files';
    if (listing instanceof Failure) {
      error = reason_of(listing, error);
      if (await ensure()) listing = await this.copy.list();
    }
    if (!is_latest()) return;
    runInAction(() => {
      this.loading = false;
      if (listing instanceof Failure) this.error = reason_of(listing, error);
      else this.loaded = true;
    });
  }
}
