import { AttachmentField, BinaryField } from './binary';
import { BooleanField } from './boolean';
import { Button } from './button';
import { CharField, TextField } from './char';
import { Divider, GroupField } from './containers';
import { DateField, DateTimeField, TimeField } from './date';
import { type FieldClass, field_classes } from './field-classes';
import { FunctionClassMethod, InlineFormulaField } from './formula';
import { HTMLField } from './html';
import { Many2OneField } from './many2one';
import { MultiLinkField } from './multi-link';
import { NotebookField } from './notebook';
import { FloatField, IntegerField } from './number';
import { One2ManyField } from './one2many/one2many';
import { MultiSelectionField, SelectionField } from './selection';

const classes: { [type: string]: FieldClass } = {
  char: CharField,
  integer: IntegerField,
  float: FloatField,
  many2one: Many2OneField,
  multi_link: MultiLinkField,
  date: DateField,
  datetime: DateTimeField,
  time: TimeField,
  selection: SelectionField,
  multi_selection: MultiSelectionField,
  boolean: BooleanField,
  one2many: One2ManyField,
  button: Button,
  divider: Divider,
  text: TextField,
  binary: BinaryField,
  html: HTMLField,
  formula: InlineFormulaField,
  function_classmethod: FunctionClassMethod,
  attachment: AttachmentField,
  group: GroupField,
  notebook: NotebookField,
};

export function register_field_classes() {
  for (const [type, FieldType] of Object.entries(classes)) field_classes.set(type, FieldType);
}
