/*
 * Sets out the field types as one table, in which a row ties a type string to its class, the model
 * types it covers and the operators and values that filters and conditions use for it. Rows that
 * have much in common spread a shared part first, and a key written after the spread replaces the
 * shared one. `register_field_types` copies the rows into the `field_types` map of the expression
 * code, and until it has run the rows aren't there. The table is checked with `satisfies`, which
 * keeps the literal keys, so that `FieldTypeName` can be derived from them.
 */
import { type FieldType, field_types } from '../expr/field-types';
import { DateNode, DateTimeNode, time_of_day } from '../expr/pyson/date-nodes';
import { AttachmentsField } from './attachments-field';
import { AttachmentField, BinaryField } from './binary';
import { BooleanField } from './boolean';
import { Button } from './button';
import { CharField, TextField } from './char';
import { Divider, GroupField } from './containers';
import { ContentAttachmentField, ContentTextField } from './content';
import { DateField, DateTimeField, TimeField } from './date';
import { DictField } from './dict';
import { DynamicOne2Many } from './dynamic-one2many';
import { FunctionClassMethod, InlineFormulaField } from './formula';
import { HTMLField } from './html';
import { LookUpField } from './lookup';
import { Many2OneField } from './many2one';
import { MultiLinkField } from './multi-link';
import { MultiReferenceField } from './multi-reference';
import { NotebookField } from './notebook';
import { FloatField, IntegerField } from './number';
import { One2ManyField } from './one2many/one2many';
import { ReferenceField } from './reference';
import { MultiSelectionField, SelectionField } from './selection';

/**
 * Spread into `char` and `text`. Only `char` adds `operators`, so a key added here reaches both
 * types.
 */
const text = {
  holds: 'text',
  domain_operators: 'char',
  comes_back_as_sent: true,
  has_default: true,
} satisfies FieldType;

/**
 * Spread into `integer` and `float`. `integer` names its own `holds` after the spread, so it ends
 * up with 'whole number' while `float` keeps 'number'. Moving the spread below that key would undo
 * this.
 */
const number = {
  holds: 'number',
  operators: 'number',
  domain_operators: 'number',
  // The values are functions throughout the table, so that rows whose value is an object or
  // depends on the time can have the same form as this constant.
  domain_value: () => 0,
  condition_value: () => 0,
  has_default: true,
} satisfies FieldType;

/**
 * Spread into `date`, `datetime` and `time`, each of which adds its own `holds` and
 * `condition_value`.
 */
const date = {
  operators: 'date',
  domain_operators: 'date',
  first_operator: '=',
  domain_value: () => null,
  has_default: true,
} satisfies FieldType;

/**
 * For the types that hold more than one value. Each of them adds its own `domain_operators`.
 */
const several = {
  operators: 'selection',
  first_operator: 'in',
  // Each call returns a new array. With one shared array, a caller that adds a choice would change
  // the value of the next caller too.
  domain_value: () => [],
  condition_value: () => [],
} satisfies FieldType;

/**
 * All field types, one row each. A new type also needs a widget in `src/views/widgets/index.tsx`. Without one, the
 * phone shows its value as text.
 */
const rows = {
  char: { class: CharField, model_types: ['char'], ...text, operators: 'char' },
  text: { class: TextField, model_types: ['text'], ...text },
  html: { class: HTMLField },
  integer: {
    class: IntegerField,
    model_types: ['integer', 'biginteger'],
    ...number,
    holds: 'whole number',
    first_operator: '=',
    comes_back_as_sent: true,
  },
  float: { class: FloatField, model_types: ['float', 'numeric'], ...number },
  boolean: {
    class: BooleanField,
    model_types: ['boolean'],
    operators: 'boolean',
    domain_operators: 'boolean',
    searched_as: 'selection',
    first_operator: '=',
    domain_value: () => false,
    condition_value: () => false,
    comes_back_as_sent: true,
    has_default: true,
  },
  date: {
    class: DateField,
    model_types: ['date'],
    ...date,
    holds: 'date',
    // The node is built when a condition asks for it, so two conditions don't share one object.
    condition_value: () => new DateNode(),
    comes_back_as_sent: true,
  },
  datetime: {
    class: DateTimeField,
    model_types: ['datetime', 'timestamp'],
    ...date,
    holds: 'datetime',
    condition_value: () => new DateTimeNode(),
    comes_back_as_sent: true,
  },
  time: {
    class: TimeField,
    model_types: ['time'],
    ...date,
    holds: 'time',
    // Replaces the null that comes with `date`, so it has to stay below the spread.
    domain_value: () => '',
    // Called when the value is asked for. Calling it while the table is built would fix the result
    // at the moment the module loads.
    condition_value: () => time_of_day(),
  },
  selection: {
    class: SelectionField,
    model_types: ['selection'],
    operators: 'selection',
    domain_operators: 'selection',
    searched_as: 'multi_selection',
    first_operator: 'in',
    comes_back_as_sent: true,
    has_default: true,
  },
  multi_selection: {
    class: MultiSelectionField,
    model_types: ['multiselection'],
    ...several,
    holds: 'choices',
    domain_operators: 'selection',
    has_default: true,
  },
  many2one: {
    class: Many2OneField,
    model_types: ['many2one'],
    operators: 'selection',
    domain_operators: 'relation',
    searched_as: 'multi_link',
    first_operator: 'in',
    // The value differs by use: a domain gets null here, and a condition gets the number below.
    domain_value: () => null,
    condition_value: () => -1,
    comes_back_as_sent: true,
    has_default: true,
  },
  multi_link: {
    class: MultiLinkField,
    model_types: ['many2many', 'multi_link'],
    ...several,
    holds: 'links',
    domain_operators: 'multi_relation',
  },
  one2many: { class: One2ManyField, model_types: ['one2many'], shows: 'rows', domain_operators: 'relation' },
  dynamic_one2many: { class: DynamicOne2Many, shows: 'rows' },
  reference: { class: ReferenceField, model_types: ['reference'] },
  multi_reference: { class: MultiReferenceField },
  dict: { class: DictField },
  binary: { class: BinaryField, model_types: ['binary'], holds: 'file' },
  attachment: { class: AttachmentField, holds: 'file' },
  attachments: { class: AttachmentsField, operators: 'list', condition_value: () => [] },
  lookup: { class: LookUpField, shows: 'computed', operators: 'char', domain_operators: 'char' },
  formula: { class: InlineFormulaField, shows: 'computed' },
  function_classmethod: { class: FunctionClassMethod, shows: 'computed' },
  content_text: { class: ContentTextField, shows: 'content' },
  content_attachment: { class: ContentAttachmentField, shows: 'content' },
  button: { class: Button, shows: 'nothing' },
  divider: { class: Divider, shows: 'nothing' },
  group: { class: GroupField, shows: 'nothing' },
  notebook: { class: NotebookField, shows: 'nothing' },

  // Types that only the server's models have. Views show such fields as one of the types above.
  numeric: { holds: 'number', domain_operators: 'number', domain_value: () => 0, has_default: true },
  many2many: { domain_operators: 'relation' },
  /** Data collected in the earlier steps of a workflow. */
  input: { operators: 'input' },
} satisfies { [type: string]: FieldType };

/** The types that a field of a view can have. */
export type FieldTypeName = Exclude<keyof typeof rows, 'numeric' | 'many2many' | 'input'>;

/**
 * The keys are the row names, not the entries of `model_types`: 'biginteger' gets no key of its
 * own, whereas 'numeric' does, through its own row. The map receives the row objects themselves,
 * so changing a row there changes it in this table too. A second call sets the same rows again.
 */
export function register_field_types() {
  for (const [name, row] of Object.entries(rows)) field_types.set(name, row);
}
