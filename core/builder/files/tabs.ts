import { action, observable, observableRef } from 'mobx';

/** The open files, in the order in which they were opened, and the active one. */
export class Tabs {
  @observableRef accessor open: readonly string[] = [];
  @observable accessor active: string | null = null;

  @action show(path: string) {
    if (!this.open.includes(path)) this.open = [...this.open, path];
    this.active = path;
  }
  @action close(path: string) {
    this.open = this.open.filter(other => other !== path);
    if (this.active === path) this.active = this.open.at(-1) ?? null;
  }
  @action rename(from: string, to: string) {
    this.open = [...new Set(this.open.map(path => (path === from ? to : path)))];
    if (this.active === from) this.active = to;
  }
  @action clear() {
    this.open = [];
    this.active = null;
  }
}
