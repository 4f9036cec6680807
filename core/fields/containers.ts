import { action, computed, observable } from 'mobx';
import { evalRecordExpr, filled_text } from '../expr/templates';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { LayoutPart, SubScreen } from '../screens/sub-screen';
import type { LayoutDefinition } from '../screens/types';
import { Field } from './field/field';
import { field_services } from './services';
import type { FieldDefinition } from './types';

/** Creates the grid of fields inside a container, and registers it with the screen before its first layout. */
export function make_sub_screen(
  container: Field & LayoutPart,
  layout: LayoutDefinition | undefined,
): SubScreen | undefined {
  const { screen } = container;
  if (!screen || !field_services.make_sub_screen) return undefined;
  const sub_screen = field_services.make_sub_screen(screen, container, layout);
  screen.add_sub_screen(sub_screen);
  return sub_screen;
}

/** The visible fields of a container. The form's `visible_fields` leave out those in groups and notebooks. */
export function members_of(container: Field): Field[] {
  const fields = container.screen?.fields ?? [];
  return fields.filter(field => field.visible && field.parent_widget_id === container.id);
}

/** All fields in a section that the user can fill in for this record, including those of inner sections. */
function value_members(section: Divider, record: Record, seen = new Set<Field>([section])): Field[] {
  const members = section.visible_fields.filter(member => !seen.has(member) && member.is_visible(record));
  for (const member of members) seen.add(member);
  return members.flatMap(member =>
    member instanceof Divider ? value_members(member, record, seen) : [member],
  );
}

/** A section. Fields belong to it when their `parent_widget_id` is its id. */
export class Divider extends Field {
  @observable accessor collapsible = false;
  @observable accessor collapsed = false;
  show_completion_percentage: boolean;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    // Without a header, the user could never unfold the section.
    this.collapsible = Boolean(definition.collapsible && !definition.headless);
    this.collapsed = Boolean(this.collapsible && definition.default_collapsed);
    this.show_completion_percentage = Boolean(definition.completion_percentage);
    this.value_editor = false;
    this.focusable = false;
  }
  @computed get visible_fields(): Field[] {
    return members_of(this);
  }
  /** For example "  ( 33 % )". Empty for a section without values, and while one of them is unknown. */
  get completion_percentage(): string {
    const record = this.screen?.active_record;
    if (!record) return '';
    const members = value_members(this, record);
    if (!members.length || members.some(field => field.is_unread(record))) return '';
    const complete = members.filter(field => field.has_value(record)).length;
    return `  ( ${Math.trunc((complete * 100) / members.length)} % )`;
  }
  /** The description, with the record's values filled in. */
  get_content(record: Record): string {
    if (!this.description?.includes('{')) return this.description || '';
    // An empty field must leave a gap in the text, not its own name.
    const values = { ...record._values };
    for (const { name } of record.screen.fields) values[name] ??= '';
    return filled_text(evalRecordExpr({ _values: values, screen: record.screen }, this.description));
  }
  protected override open_at(): boolean {
    const was_collapsed = this.collapsed;
    this.set_collapsed(false);
    return was_collapsed;
  }
  @action set_collapsed(collapsed: boolean) {
    this.collapsed = collapsed;
  }
  @action collapse(record: Record | false = this.screen?.active_record ?? false): unknown {
    this.collapsed = !this.collapsed;
    for (const member of this.visible_fields) {
      if (!this.collapsed && member instanceof Divider && member.collapsible) member.set_collapsed(true);
      if (record) member.get_state_attrs(record);
    }
    return this.collapsed;
  }
}

/** A section that arranges its fields on a grid of its own. */
export class GroupField extends Divider {
  headless: boolean;
  sub_screen: SubScreen | undefined;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.headless = Boolean(definition.headless);
  }
  override start() {
    super.start();
    this.sub_screen = make_sub_screen(this, this.attributes.view_layout);
  }
  @action override collapse(): boolean {
    this.collapsed = !this.collapsed;
    return this.collapsed;
  }
  async save_layout(layout: LayoutDefinition | string): Promise<void> {
    if (Number(this.id) < 0) return;
    await this.update_field_attributes({ group_view_layout: layout }, false);
  }
}
