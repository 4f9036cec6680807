/*
 * Sample views that between them use a wide range of field types and settings, along with the
 * lists and forms of two models. The specimen form embeds rows of items, and the item form embeds
 * rows of parts in turn. The inspection form is not written out but derived from the model's field
 * names and a list of section titles. The test of options counts what these views send, so
 * removing a setting here can make it fail if no other view sends that setting.
 */
import { models } from '../data/models.ts';
import { inspection_sections } from '../data/samples.ts';
import { type FieldSource, grid, is, pages, remove, save, type ViewSource } from './build.ts';

/**
 * The list and its form name the same group. The menu shows only the list, and the hidden form
 * reaches clients because another member of its group is reachable. Without the shared group, the
 * form would be missing from the routes.
 */
const specimens = ['specimen.list', 'specimen.form'];
/**
 * Works like the group above: `inspection.form` is hidden and depends on `inspection.list` being
 * in the menu.
 */
const inspections = ['inspection.list', 'inspection.form'];

/**
 * The names keep the order in which the model declares its fields. That order decides which four
 * become columns of the list, and how fields follow each other within a section of the form. The
 * model has to exist when this module loads, or the import throws.
 */
const inspection_names = Object.keys(models.get('inspection')!.fields);
/**
 * Drops the first character of a field name and takes what stands before the first underscore. A
 * name like `q2_5` becomes `2_5`, then `2`, and so gives `section_2`. A name without an underscore
 * keeps everything after its first character.
 */
const section_of = (name: string) => `section_${name.slice(1).split('_')[0]}`;
/**
 * Section numbers count from 1, so the title at index 0 becomes `section_1`. They must match what
 * `section_of` returns, which means that moving a title in the list also moves it to another group
 * of fields. A field whose number has no title is left out of the form.
 */
const sections = inspection_sections.map((title, index) => ({
  name: `section_${index + 1}`,
  type: 'divider',
  description: title,
  collapsible: true,
  completion_percentage: true,
}));

/**
 * Several names must agree within a view. A `parent_widget` names a divider, group or notebook of
 * the same form, and the buttons `script` and `question` start the actions `shout` and `whisper`
 * by name. The `relate_field` of embedded rows is a field of the row's model: `specimen` for
 * items, `item` for parts. In `whisper`, the outer promise resolves only once a name has been set,
 * for "Shout" after a second dialog. The inspection form puts each divider directly before its own
 * fields.
 */
export const sample_views: ViewSource[] = [
  {
    id: 80,
    key: 'specimen.list',
    name: 'Every kind of field',
    type: 'list',
    model: 'specimen',
    group: specimens,
    filterable: true,
    fields: [
      'name',
      'whole',
      'decimal',
      'yes',
      'day',
      'moment',
      'clock',
      'one',
      'several',
      'party',
      'double',
      ['file', { visible: false }],
    ],
    actions: [save, { ...remove, visible_on_select: true }],
  },
  {
    id: 81,
    key: 'specimen.form',
    name: 'Specimen',
    type: 'form',
    model: 'specimen',
    group: specimens,
    place: 'hidden',
    record_metadata: { enabled: true, log: { origin_model_name: 'specimen' } },
    fields: [
      {
        name: 'intro',
        type: 'content_text',
        description: 'Intro',
        content: '<p>One field of <i>every</i> kind.</p>',
      },
      {
        name: 'emblem',
        type: 'content_attachment',
        description: 'Emblem',
        widget_context: { attachment_id: 1 },
      },
      { name: 'plain', type: 'divider', description: 'Plain values of {name}', collapsible: true },
      [
        'name',
        {
          parent_widget: 'plain',
          tooltip: { content: '<p>Type "refuse me" to be refused.</p>', template: false },
        },
      ],
      ['memo', { parent_widget: 'plain' }],
      ['whole', { parent_widget: 'plain', conditional_style: true, conditional_style_dependencies: 'whole' }],
      ['decimal', { parent_widget: 'plain', prefix: '≈ ' }],
      ['yes', { parent_widget: 'plain' }],
      ['secret', { parent_widget: 'plain', invisible_if: is('yes', false) }],
      {
        name: 'times',
        type: 'group',
        description: 'Days and times',
        collapsible: true,
        default_collapsed: false,
        view_layout: grid(['day:4/1 clock:4/1 moment:4']),
      },
      ['day', { parent_widget: 'times' }],
      ['moment', { parent_widget: 'times' }],
      ['clock', { parent_widget: 'times' }],
      'one',
      'several',
      ['party', { edition_view: 'party.form', selection_view: 'party.list' }],
      'contact',
      ['tags', { selection_mode: 'inline' }],
      'files',
      'reference',
      ['references', { selection_view: 'worklist' }],
      [
        'items',
        {
          display_view: 'item.rows',
          display_form_view: 'item.form',
          relate_field: 'specimen',
          confirm_form_action: { name: 'take' },
          new_record_button: { text: 'New item' },
        },
      ],
      'extra',
      'measures',
      'page',
      'file',
      ['file_name', { readonly: true }],
      'picture',
      'double',
      'day_after',
      'summary',
      'email',
      'since',
      {
        name: 'pages',
        type: 'notebook',
        description: 'Pages',
        pages: [
          { id: 'first', label: 'First page', icon: '', visible: '', layout: grid(['note_one']) },
          { id: 'second', label: 'Second page', icon: '', visible: '', layout: grid(['note_two']) },
        ],
      },
      { name: 'note_one', type: 'char', description: 'On the first page', parent_widget: 'pages' },
      { name: 'note_two', type: 'char', description: 'On the second page', parent_widget: 'pages' },
      { name: 'add_one', type: 'button', description: 'Add one', action_type: 'method', method: 'add_one' },
      {
        name: 'script',
        type: 'button',
        description: 'Run a script',
        action: 'shout',
        button_variant: 'secondary',
      },
      {
        name: 'question',
        type: 'button',
        description: 'Ask first',
        action: 'whisper',
        button_variant: 'secondary',
      },
    ],
    actions: [
      save,
      remove,
      {
        name: 'shout',
        description: 'Run a script',
        type: 'custom_frontend_method',
        custom_frontend_function:
          "const [record] = records; record.set_value('name', String(record.get_value('name')).toUpperCase()); return true;",
      },
      {
        name: 'whisper',
        description: 'Ask first',
        type: 'custom_frontend_method',
        custom_frontend_function: `
          const [record] = records;
          const ask = (message, ...actions) =>
            record.screen.notifications.addDialog({ message, actions }, true);
          return new Promise(resolve => {
            const say = text => {
              record.set_value('name', text);
              resolve(true);
              return true;
            };
            const name = String(record.get_value('name'));
            const whisper = () => say(name.toLowerCase());
            const shout = () => new Promise(sure => {
              const callback = () => say(name.toUpperCase()) && (sure(true), true);
              ask('Everybody will hear it. Go on?', { name: 'Go on', color: 'primary', callback });
            });
            ask(
              'In small letters?',
              { name: 'Shout', color: 'transparent_border', callback: shout },
              { name: 'Whisper', color: 'primary', callback: whisper },
            );
          });`,
      },
    ],
  },
  {
    id: 82,
    key: 'item.rows',
    name: 'Item rows',
    type: 'list',
    model: 'specimen.item',
    place: 'embedded',
    start_empty: true,
    filterable: true,
    ...pages,
    smart_filters: [
      { id: 821, name: 'Done', domain: "[['done','=',true]]", default: true, tab_domain: false },
    ],
    fields: ['name', 'amount', 'done', 'specimen'],
    actions: [save, remove],
  },
  {
    id: 83,
    key: 'item.form',
    name: 'Item',
    type: 'form',
    model: 'specimen.item',
    place: 'embedded',
    fields: [
      'name',
      'amount',
      'done',
      ['specimen', { required: true }],
      'remark',
      ['parts', { display_view: 'part.rows', display_form_view: 'part.form', relate_field: 'item' }],
    ],
    actions: [save],
  },
  {
    id: 84,
    key: 'part.rows',
    name: 'Parts',
    type: 'list',
    model: 'specimen.part',
    place: 'embedded',
    grouping_levels: { levels: { 1: { id: 841, name: 'name', sequence: 1 } } },
    fields: ['name', 'item'],
    actions: [save, remove],
  },
  {
    id: 85,
    key: 'part.form',
    name: 'Part',
    type: 'form',
    model: 'specimen.part',
    place: 'embedded',
    fields: ['name', 'item'],
    actions: [save],
  },
  {
    id: 90,
    key: 'inspection.list',
    name: 'Inspections',
    type: 'list',
    model: 'inspection',
    group: inspections,
    fields: inspection_names.slice(0, 4),
    actions: [save, { ...remove, visible_on_select: true }],
  },
  {
    id: 91,
    key: 'inspection.form',
    name: 'Inspection',
    type: 'form',
    model: 'inspection',
    group: inspections,
    place: 'hidden',
    fields: sections.flatMap(section => [
      section,
      ...inspection_names
        .filter(name => section_of(name) === section.name)
        .map((name): FieldSource => [name, { parent_widget: section.name }]),
    ]),
    actions: [save, remove],
  },
];
