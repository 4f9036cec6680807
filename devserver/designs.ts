import type { Row } from './db/model.ts';
import { not_found, type Values } from './http.ts';
import { made_view } from './packages/made-views.ts';
import type { View } from './views/build.ts';
import { view_of, views } from './views/index.ts';
import type { World } from './world.ts';

/** What a view is made of, beside its own settings. */
export type Part = 'fields' | 'actions' | 'widgets' | 'smart_filters';

/** Out of the way of everything that is written down. */
const first_new_id = 500_000;

/** The views of one world: as written down, until somebody changes them. */
export class Designs {
  private readonly changed = new Map<number, View>();
  private last_id = first_new_id;
  /** Without them clients use the forms of `views/designer.ts` for fields, filters and actions, too. */
  contracts = true;

  constructor(private readonly world: World) {}

  view(id: unknown): View | undefined {
    return this.changed.get(Number(id)) ?? view_of(id) ?? made_view(this.world, id);
  }
  get all(): View[] {
    const made = this.world.db.all('portal.computed.view').map(({ id }) => made_view(this.world, id)!);
    return [...[...views.values()].map(view => this.changed.get(view.id) ?? view), ...made];
  }
  /** The view as this world's own, free to be changed. */
  edit(id: unknown): View {
    const view = this.view(id);
    if (!view) throw not_found('No such view');
    if (view !== view_of(id)) return view;
    const copy = structuredClone(view);
    this.changed.set(view.id, copy);
    return copy;
  }

  list(view: View, part: Part): Values[] {
    return part === 'smart_filters' ? (view.definition.smart_filters ??= []) : view[part];
  }
  find(part: Part, id: unknown): { view: View; item: Values } | undefined {
    for (const view of this.all) {
      const item = this.list(view, part).find(each => each.id === Number(id));
      if (item) return { view, item };
    }
  }
  /** Changes a part of a view, or adds one when the id is none of the server's. */
  save(part: Part, view_id: unknown, { id, ...values }: Values): Values {
    const found = Number(id) > 0 ? this.find(part, id) : undefined;
    if (Number(id) > 0 && !found) throw not_found('This part of the view is gone already');
    const view = this.edit(found?.view.id ?? view_id);
    const list = this.list(view, part);
    if (found) return Object.assign(list.find(each => each.id === found.item.id)!, values);
    const item = { ...values, id: this.new_id() };
    list.push(item);
    return item;
  }
  remove(part: Part, id: unknown): boolean {
    const found = this.find(part, id);
    if (!found) return false;
    const list = this.list(this.edit(found.view.id), part);
    list.splice(
      list.findIndex(each => each.id === found.item.id),
      1,
    );
    return true;
  }
  new_id(): number {
    return ++this.last_id;
  }

  // The same as records, for the forms that edit them.
  rows(part: Part): Row[] {
    return this.all.flatMap(view =>
      this.list(view, part).map(item => ({ ...item, id: item.id, view: view.id })),
    );
  }
  keep(part: Part, { view, ...values }: Row): Row {
    const item = this.save(part, view, values);
    return { ...item, id: item.id, view };
  }
}
