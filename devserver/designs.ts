import type { Row } from './db/model.ts';
import { not_found, type Values } from './http.ts';
import { made_view } from './packages/made-views.ts';
import type { View } from './views/build.ts';
import { view_of, views } from './views/index.ts';
import type { World } from './world.ts';

/** The lists that a view contains, apart from its settings. */
export type Part = 'fields' | 'actions' | 'widgets' | 'smart_filters';

/** New parts get ids from here on, above the ids of everything that `views/` describes. */
const first_new_id = 1_000_000;

/** The views of one server: as described in `views/` until a designer changes them. */
export class Designs {
  private readonly changed = new Map<number, View>();
  private last_id = first_new_id;
  /** Whether clients get the editor forms of `api/contracts.ts`, not those of `views/designer.ts`. */
  contracts = true;

  constructor(private readonly world: World) {}

  view(id: unknown): View | undefined {
    return this.changed.get(Number(id)) ?? view_of(id) ?? made_view(this.world, id);
  }
  get all(): View[] {
    const made = this.world.db.all('portal.computed.view').map(({ id }) => made_view(this.world, id)!);
    return [...[...views.values()].map(view => this.changed.get(view.id) ?? view), ...made];
  }
  /** A copy of the view that may be changed, because `views/` is shared by all servers of a process. */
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
  /** Changes one part of a view, or adds it if it has no id of the server yet. */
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

  // The parts as records, for the forms in which designers edit them.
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
