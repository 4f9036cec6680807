/*
 * Collects the heights of cells by key and turns them into positions. A new arrangement and a
 * changed height both end in the private `place`, which lets the former placement stand until each
 * item that has an element also has a height.
 */
import { action, observable, observableRef } from 'mobx';
import type { LayoutItem } from '../../../core/screens/types';
import { type Placement, place } from './placement';

/** The positions of a grid's cells. They change only when all cells have been measured. */
export class GridState {
  @observableRef accessor placement: Placement | undefined;
  @observable accessor width = 0;
  private readonly heights = new Map<string, number>();
  private items: readonly LayoutItem[] = [];
  private cols = 1;
  private has_element: (key: string) => boolean = () => true;

  constructor(private readonly before_move: () => void) {}

  @action arrange(items: readonly LayoutItem[], cols: number, has_element: (key: string) => boolean) {
    this.items = items;
    this.cols = cols;
    this.has_element = has_element;
    const wanted = new Set(items.map(({ i }) => i));
    // A key that leaves and comes back has to be measured again. A Map allows deleting while its
    // keys are walked.
    for (const key of this.heights.keys()) if (!wanted.has(key)) this.heights.delete(key);
    this.place();
  }

  @action measured(key: string, height: number) {
    if (this.heights.get(key) === height) return;
    this.heights.set(key, height);
    this.place();
  }

  set_width(width: number) {
    if (width) this.width = width;
  }

  private place() {
    if (!this.items.every(({ i }) => this.heights.has(i) || !this.has_element(i))) return;
    // Called before the new positions are set, and not for the first placement, when no cell has a
    // former place.
    if (this.placement) this.before_move();
    this.placement = place(this.items, key => this.heights.get(key) ?? 0, this.cols);
  }
}
