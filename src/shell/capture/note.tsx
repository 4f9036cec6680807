/*
 * Shows a sheet in which the user writes a comment on a field, may pick a label, and saves both
 * with the record. The draft lives in the handler from `NoteCaptureContext`, while the loaded
 * labels, the saving flag and the error are local state. The input and the chips write to the
 * handler, `observer` renders the change, and `save` sends what that render showed. The sheet
 * closes only after a successful answer or when the user leaves it, and not while a save is
 * running.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useEffect, useRef, useState } from 'react';
import { StyleSheet, Text, TextInput, useWindowDimensions, View } from 'react-native';
import { NoteCaptureContext } from '../../../core';
import { Failure } from '../../../core/session/requests/failures';
import { ask, is_id, list_of, object_with, or_empty } from '../../../core/session/requests/reading';
import { useTranslate } from '../../hooks/translate';
import {
  Button,
  EdgeSheet,
  IconButton,
  no_outline,
  Overlay,
  radii,
  spacing,
  typography,
  useIsPhoneLandscape,
  useTokens,
} from '../../ui';
import { bridge, type CaptureProps } from './bridge';
import { type CommentLabel, LabelChips } from './label-chips';

const are_labels = or_empty(list_of(object_with<CommentLabel>({ id: is_id })));

/** In ms: the sheet needs this long to open before its input can take the focus. */
const focus_delay = 100;

/** The sheet for a comment on a field. The comment is stored with the record. */
const NoteCapture = observer(({ field, record, close }: CaptureProps) => {
  const note = useContext(NoteCaptureContext);
  const { colors } = useTokens();
  const { height } = useWindowDimensions();
  const is_landscape = useIsPhoneLandscape();
  const translate = useTranslate();
  const input = useRef<TextInput>(null);
  const [labels, set_labels] = useState<readonly CommentLabel[]>([]);
  const [saving, set_saving] = useState(false);
  const [error, set_error] = useState('');
  const { text, label } = note;
  // Text that is only white space counts as empty: it can't be saved, and the back key may discard
  // it. The draft itself keeps its spaces, as trimming it during typing would swallow the space
  // between two words.
  const body = text.trim();
  // In landscape the heading is hidden, so the placeholder is the only visible text that names the
  // field. It is inserted there by a function because `replace` would interpret patterns such as
  // `$&` in a plain string.
  const about = field.metadata_scope.label;

  useEffect(() => {
    // Becomes false when the sheet closes or the field changes, so that a late answer doesn't set
    // the labels of an earlier field.
    let wanted = true;
    const timer = setTimeout(() => input.current?.focus(), focus_delay);
    // Labels are optional, so the user can write and save while they load.
    const read_labels = async () => {
      // Hands `ask` the means to repeat the request: the function itself, and a check whether
      // anyone still waits for the result.
      const options = { again: { wanted: () => wanted, read: read_labels } };
      const { connection } = field.layout_screen!;
      const found = await ask(connection, '/record/comment_labels', {}, are_labels, options);
      // A failure is not shown. The list stays as it was, and while it is empty the row of chips
      // is left out.
      if (wanted && !(found instanceof Failure)) set_labels(found);
    };
    void read_labels();
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [field]);

  // The Cancel button is disabled during a save, but the close icon and the back key are not, so
  // the check has to be here.
  const leave = () => saving || close();
  /** For the back key and a tap beside the sheet: they close it only while it is empty, so that no comment is lost. */
  const leave_unwritten = () => body || leave();
  // Sends the trimmed text and the label. A rejected request becomes undefined and so gets the
  // general message, while an answer with an error of its own shows that one. After a failure the
  // sheet stays open with the draft, so the user can try again.
  async function save() {
    // The input is locked during a save, but this also stops a second press from storing the
    // comment twice.
    if (!body || saving) return;
    set_saving(true);
    set_error('');
    const answer = await field.add_note(record, { body, label }).catch(() => undefined);
    // Comes before the check of the answer, so that the input and the buttons work again after a
    // failure.
    set_saving(false);
    if (answer?.ok) return close();
    const usual = 'Could not save the comment. Check your permissions and try again.';
    set_error(answer?.error ? String(answer.error) : translate(usual));
  }

  // The order of the styles matters: `low` comes last, so in landscape its `minHeight` of 0
  // replaces half the window's height. In portrait, a window 800 high gives a sheet of at least
  // 400.
  return (
    <Overlay open animation="slide" align="bottom" label={translate('New comment')} onClose={leave_unwritten}>
      <EdgeSheet style={[styles.sheet, { minHeight: height / 2 }, is_landscape && styles.low]}>
        {is_landscape ? null : (
          <View style={styles.head}>
            <View style={styles.fill}>
              <Text role="heading" style={[typography.title, { color: colors.text.primary }]}>
                {translate('New comment')}
              </Text>
              <Text numberOfLines={1} style={[typography.body, { color: colors.text.secondary }]}>
                {about}
              </Text>
            </View>
            <IconButton name="close" size={24} color="primary" label={translate('Close')} onPress={leave} />
          </View>
        )}
        <TextInput
          ref={input}
          multiline
          aria-label={translate('Comment')}
          placeholder={translate('Write a comment about {field}…').replace('{field}', () => about)}
          placeholderTextColor={colors.text.muted}
          value={text}
          // Text that is typed during the save would be lost when the sheet closes.
          editable={!saving}
          onChangeText={next => {
            // The input is controlled, so it shows the new text only because this assignment leads
            // to another render through `observer`.
            note.text = next;
          }}
          style={[
            styles.input,
            is_landscape && styles.low_input,
            no_outline,
            { color: colors.text.primary, borderColor: colors.border.default },
          ]}
        />
        {error ? (
          <Text role="alert" style={[typography.body, { color: colors.state.error.fg }]}>
            {error}
          </Text>
        ) : null}
        <View style={is_landscape ? styles.foot : styles.part}>
          {labels.length ? (
            <LabelChips
              labels={labels}
              chosen={label}
              choose={next => {
                // The chips have no disabled state. Ignoring a choice during the save keeps the
                // marked label the same as the one that was sent.
                if (!saving) note.label = next;
              }}
            />
          ) : null}
          <View style={styles.buttons}>
            <Button
              title={translate('Cancel')}
              variant="transparent_border"
              disabled={saving}
              onPress={leave}
            />
            <Button
              title={translate('Comment')}
              variant={body ? 'primary' : 'disabled'}
              disabled={!body}
              loading={saving}
              onPress={() => void save()}
            />
          </View>
        </View>
      </EdgeSheet>
    </Overlay>
  );
});

/**
 * `bridge` shows the sheet while the handler is active and keys it by field and record, so errors
 * and labels don't carry over to another one.
 */
export const NoteCaptureBridge = bridge(NoteCaptureContext, NoteCapture);

const styles = StyleSheet.create({
  sheet: { padding: spacing.lg, gap: spacing.md },
  // In landscape, the keyboard leaves room for the text and one row.
  low: { minHeight: 0, paddingVertical: spacing.sm, gap: spacing.sm },
  low_input: { minHeight: 44, padding: spacing.sm },
  foot: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', gap: spacing.md },
  part: { gap: spacing.md },
  head: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
  fill: { flex: 1 },
  input: {
    flexGrow: 1,
    flexShrink: 1,
    minHeight: 96,
    padding: spacing.md,
    fontSize: 16,
    textAlignVertical: 'top',
    borderWidth: 1,
    borderRadius: radii.md,
  },
  buttons: { flexDirection: 'row', justifyContent: 'flex-end', gap: spacing.sm },
});
