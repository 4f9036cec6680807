import { action, observable, observableRef } from 'mobx';
import type { Record } from '../records/record/record';
import { createField } from './create-field';
import { Field } from './field/field';
import { with_labels } from './field/labels';
import type { FieldDefinition } from './types';

/** Fields that the server describes for each record, such as the questions of a questionnaire. */
export class DynamicOne2Many extends Field {
  @observableRef accessor childs: Field[] = [];
  /** The fields of the record could not be read, as without a network. It may have some all the same. */
  @observable accessor is_missing = false;
  /** The children and their separate labels, as they were added to the screen. */
  private added: readonly Field[] = [];

  override is_unread(_record: Record): boolean {
    return this.is_missing;
  }

  /** Replaces the fields of the former record. */
  @action set_childs(definitions: FieldDefinition[]) {
    if (!definitions.length && !this.childs.length) return;
    const former = new Set(this.added);
    // The user may be typing in a field that stays.
    const known = new Map(this.childs.map(child => [JSON.stringify(child.attributes), child]));
    this.childs = definitions.map(
      definition => known.get(JSON.stringify(definition)) ?? createField(definition, this.screen),
    );
    this.added = with_labels(this.childs);
    if (!this.screen) return;
    if (former.size) this.screen.fields = this.screen.fields.filter(field => !former.has(field));
    this.screen.extend_fields(this.added);
  }
}
