import { action, observableRef } from 'mobx';
import { createField } from './create-field';
import { Field } from './field/field';
import type { FieldDefinition } from './types';

/** Fields that the server describes for each record, such as the questions of a questionnaire. */
export class DynamicOne2Many extends Field {
  @observableRef accessor childs: Field[] = [];

  /** Replaces the fields of the former record. */
  @action set_childs(definitions: FieldDefinition[]) {
    if (!definitions.length && !this.childs.length) return;
    const former = new Set(this.childs);
    this.childs = definitions.map(definition => createField(definition, this.screen));
    if (!this.screen) return;
    if (former.size) this.screen.fields = this.screen.fields.filter(field => !former.has(field));
    this.screen.extend_fields(this.childs);
  }
}
