/*
 * Moves a position through the list's current rows, which are looked up afresh at every step; the
 * field calls `locate` with the form's row first.
 */
import type { RecordId } from '../../records/types';
import type { One2ManyField } from './one2many';

/** Steps through the current rows of an embedded list, without asking the server. */
export class MemberFlipSession {
  readonly has_result_set = true;
  readonly is_counted = true;
  /**
   * At -1, as after `locate` misses, both directions answer null. With three rows, 1 allows both,
   * 2 only `prev`.
   */
  index = -1;

  constructor(private readonly field: One2ManyField) {}

  _ids(): RecordId[] {
    return this.field.getRecords().map(row => row.id);
  }
  get count(): number {
    return this.field.getRecords().length;
  }
  locate(id: RecordId): number {
    this.index = this._ids().indexOf(id);
    return this.index;
  }
  has_prev(): boolean {
    return this.index > 0;
  }
  has_next(): boolean {
    return this.index >= 0 && this.index + 1 < this.count;
  }
  next(): RecordId | null {
    return this.has_next() ? this._ids()[++this.index] : null;
  }
  prev(): RecordId | null {
    return this.has_prev() ? this._ids()[--this.index] : null;
  }
}
