/*
 * Lists the attachments or comments of one field in a bottom card, where each can be deleted after
 * a question. Whether the card is open depends on the screen's state, not on state kept here, so
 * closing it is a call on the screen. While it is open, `ResourceCard` loads rows through the
 * screen, keeps those that concern its field, and loads them again after a deletion.
 */
import { observer } from 'mobx-react-lite';
import { ActivityIndicator, StyleSheet, Text, View } from 'react-native';
import type { StoredFile } from '../../../core/fields/attachments-field';
import type { Field } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import { shown_record } from '../../../core/records/record/replacing';
import { ask_person } from '../../../core/session/notices/questions';
import { same_id } from '../../../core/session/requests/answers';
import { in_background } from '../../../core/session/requests/background';
import { useRead } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import { fills_row, IconButton, spacing, typography, useTokens } from '../../ui';
import { BottomCard } from './bottom-card';
import { FileRow } from './file-row';

interface Props {
  field: Field;
  record: Record;
}

/** A file or a comment, as the server sends it. */
interface Resource extends StoredFile {
  description?: string;
  /**
   * Other members can be read too, but only as `unknown`, so they need a check or a comparison
   * that accepts anything.
   */
  [member: string]: unknown;
}

type Kind = 'attachments' | 'comments';

/** The files or comments of a field, shown while the screen's record panel is open for this field. */
export const FieldResources = observer(({ field, record }: Props) => {
  const screen = field.layout_screen;
  const kind = screen?.record_tab;
  // Each field with metadata buttons renders this component, and they share the screen's state.
  // Both the field's id and the record's id must match, or one press would open a card for several
  // fields or rows.
  const is_open =
    !!screen?.knowledge_open &&
    (kind === 'attachments' || kind === 'comments') &&
    !!screen.metadata_field_filter &&
    same_id(screen.metadata_field_filter.id, field.metadata_scope.id) &&
    screen.metadata_record_ids.includes(record.id);
  // TypeScript carries the test of `kind` through the constant `is_open`, so `kind` has the
  // narrower type here without a cast.
  return is_open ? <ResourceCard field={field} record={record} kind={kind} /> : null;
});

const ResourceCard = observer(({ field, record, kind }: Props & { kind: Kind }) => {
  // The assertion holds because `FieldResources` renders this card only when the screen exists.
  const screen = field.layout_screen!;
  const { colors } = useTokens();
  const translate = useTranslate();
  const read = async () => {
    const rows: readonly Resource[] = await (kind === 'attachments'
      ? screen.load_record_attachments()
      : screen.load_record_notes());
    // The load calls take no field, so the rows are narrowed down here.
    return rows.filter(row => is_of_field(row, field));
  };
  const { value: rows, error, again } = useRead(read, [screen, field, kind]);

  /** Asks first. The list is read again also after a failure: a colleague may have deleted the same. */
  function ask_to_delete({ id }: Resource, about: string) {
    // One handler deletes both kinds, through different methods.
    const { attachment_handler: handler, connection } = screen;
    const is_file = kind === 'attachments';
    const run = async () => {
      // The deletion must finish before the list is read again, or the deleted row could still be
      // in the answer.
      await (is_file ? handler.delete_attachments(id) : handler.delete_note(id));
      again();
      // Runs in the background, so `run` does not wait for the counts.
      in_background(shown_record(record).get_resources_count());
    };
    ask_person(
      connection,
      is_file ? 'Delete this file for everybody?' : 'Delete this comment for everybody?',
      [['Delete', 'warning', run]],
      { back: true, about: `\n${about}` },
    );
  }

  const title = translate(kind === 'attachments' ? 'Attachments' : 'Comments');
  // Used only when no row is listed, and an error takes precedence over an empty list. Until the
  // first read ends there are neither rows nor an error, and a spinner is shown instead.
  const nothing = error
    ? kind === 'attachments'
      ? 'Could not load the attachments.'
      : 'Could not load the comments.'
    : kind === 'attachments'
      ? 'No attachments on this field yet.'
      : 'No comments on this field yet.';
  return (
    <BottomCard open title={`${title}: ${field.description}`} onClose={() => screen.close_knowledge()}>
      {rows?.map(row => {
        // Names the row in the question and on its delete button. A comment without a `filename`
        // is named by its own text, and by `name` only if that is empty.
        const about = row.filename || row.description || row.name || '';
        return (
          <View key={row.id} style={[styles.row, { borderColor: colors.border.subtle }]}>
            {kind === 'attachments' ? (
              <View style={styles.fill}>
                <FileRow last file={row} handler={screen.attachment_handler} />
              </View>
            ) : (
              <View style={[styles.fill, styles.note]}>
                <Text style={[typography.label, { color: colors.text.secondary }]}>{row.name}</Text>
                <Text selectable style={[typography.body, { color: colors.text.primary }]}>
                  {row.description}
                </Text>
              </View>
            )}
            <IconButton
              name="delete"
              size={22}
              color="muted"
              label={`${translate('Delete')}: ${about}`}
              onPress={() => ask_to_delete(row, about)}
            />
          </View>
        );
      })}
      {rows?.length ? null : rows || error ? (
        <Text style={[typography.body, styles.nothing, { color: colors.text.muted }]}>
          {translate(nothing)}
        </Text>
      ) : (
        <ActivityIndicator color={colors.primary} style={styles.nothing} />
      )}
    </BottomCard>
  );
});

/** Files and comments without a field belong to the whole record, so they are shown for each field. */
function is_of_field(row: Resource, field: Field): boolean {
  // `related_field` goes first, and `field` counts only if that is null or undefined. With
  // `related_field` null and `field` 7, the row belongs to the field with id 7.
  const owner = row.related_field ?? row.field;
  return owner === undefined || same_id(owner, field.metadata_scope.id);
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', borderBottomWidth: 1 },
  fill: fills_row,
  note: { paddingVertical: spacing.md, gap: spacing.xs },
  nothing: { textAlign: 'center', paddingVertical: spacing.xl },
});
