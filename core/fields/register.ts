/*
 * Connects the type names of field definitions with the classes that implement them. The table is
 * local, and `register_field_classes` copies it into the shared `field_classes` map, so a lookup
 * there finds these classes only after that call. Importing the module doesn't run the copying.
 */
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
import { type FieldClass, field_classes } from './field-classes';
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
 * A new field type needs an entry here. Keys are plain strings, so the compiler reports neither a
 * missing nor a misspelt one. They can't be derived from the class names either: `formula` belongs
 * to `InlineFormulaField`.
 */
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
  attachments: AttachmentsField,
  multi_reference: MultiReferenceField,
  reference: ReferenceField,
  dynamic_one2many: DynamicOne2Many,
  dict: DictField,
  lookup: LookUpField,
  content_text: ContentTextField,
  content_attachment: ContentAttachmentField,
};

/**
 * Calling it again is harmless to the map's size, as each type is set to the same class. An entry
 * that other code has set for one of these types is replaced, while entries for other types stay.
 */
export function register_field_classes() {
  for (const [type, FieldType] of Object.entries(classes)) field_classes.set(type, FieldType);
}
