/*
 * Draws a field's HTML in a frame and, unless the field is read-only, adds a header with an Edit
 * button. Pressing it copies the current text into `former`, and a defined `former` is what mounts
 * the editor sheet. From then on each change goes through `onType` to the record, while the
 * preview and the editor's `html` stay on the copy, so typing feeds nothing back into them.
 * Closing the sheet clears the copy, and the preview shows the record's value again.
 */
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import { HtmlEditor } from '../../host/html-editor';
import { HtmlFrame } from '../../host/html-frame';
import {
  Button,
  EdgeSheet,
  elevation,
  Overlay,
  radii,
  spacing,
  typography,
  useIsPhoneLandscape,
  useTokens,
} from '../../ui';
import { note_key } from '../../ui/interruption';
import { finish_typed_edit, hold_typed_edit } from '../../ui/typed-edit';
import { error_of, type WidgetProps } from './types';

type Props = Pick<WidgetProps, 'field' | 'record' | 'state_attrs' | 'onType' | 'handleFieldBlur'>;

const page_css = 'body{padding:8px 12px}p{margin:0}';

/** Shows a formatted text. A button opens its editor. */
export const HtmlField = observer(({ field, record, state_attrs, onType, handleFieldBlur }: Props) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  /** The text at the time when the editor was opened. Undefined while it is closed. */
  const [former, set_former] = useState<string>();
  // Its height limits the preview: a window 600 high gives min(500, 420) = 420, one 800 high gives
  // min(500, 560) = 500.
  const window = useWindowDimensions();
  const value = field.get_value(record);
  // Anything but a string, such as null, becomes an empty text. The editor still opens for it,
  // because the check below compares `former` with undefined and not for truth.
  const html = typeof value === 'string' ? value : '';
  const preview = (
    <HtmlFrame
      // The frame shows its former page until the new one is laid out, which must not be that of another record.
      key={record.id}
      html={former ?? html}
      label={field.description}
      css={page_css}
      min_height={100}
      // Leaves part of the window to the form, so that a finger can still scroll it.
      max_height={Math.min(500, window.height * 0.7)}
    />
  );
  // This return has to stay below the hooks, whose order must be the same when a field turns
  // read-only or editable.
  if (state_attrs.readonly) return preview;

  const has_error = !!error_of(field, record);
  return (
    <View
      style={[
        styles.frame,
        { backgroundColor: colors.surface.default, borderColor: colors.border.subtle },
        has_error && { borderColor: colors.state.error.border },
      ]}
    >
      <View style={styles.head}>
        <Text
          numberOfLines={1}
          style={[
            typography.labelSmall,
            styles.label,
            { color: has_error ? colors.state.error.fg : colors.text.muted },
          ]}
        >
          {field.hide_label ? null : field.description}
          {state_attrs.required ? <Text style={{ color: colors.state.error.border }}>{' *'}</Text> : null}
        </Text>
        <Button
          size="sm"
          variant="transparent_border"
          title={translate('Edit')}
          label={`${translate('Edit')}: ${field.description}`}
          onPress={() => set_former(html)}
        />
      </View>
      {preview}
      {former !== undefined ? (
        <EditorSheet
          title={field.description}
          html={former}
          onChange={next => {
            // Write the text first: the blur handler that `Field` passes reads the value back from
            // the record.
            onType(next);
            // The blur handler is handed over here, not called for each change. `EditorSheet`
            // calls `finish_typed_edit` when it goes away.
            hold_typed_edit(handleFieldBlur);
            note_key();
          }}
          onClose={() => set_former(undefined)}
        />
      ) : null}
    </View>
  );
});

interface EditorProps {
  title: string;
  /**
   * The text to start with. The opener keeps it unchanged while the sheet is open.
   */
  html: string;
  onChange(html: string): void;
  onClose(): void;
}

/** The editor's sheet. Each change goes to the record at once, so nothing is lost if the session or page ends. */
function EditorSheet({ title, html, onChange, onClose }: EditorProps) {
  const { colors } = useTokens();
  // Upright, the sheet takes half of this, so 400 of 800. In landscape it takes all of it.
  const { height } = useWindowDimensions();
  // In landscape, the keyboard leaves room for nothing but the text.
  const is_landscape = useIsPhoneLandscape();
  const translate = useTranslate();
  // The returned function is the effect's cleanup. With no dependencies it runs when the sheet
  // unmounts, whichever way it was closed, and not between changes.
  useEffect(() => finish_typed_edit, []);
  // The overlay, the editor's `onLeave` and the OK button all end in the same `onClose`. None of
  // them discards anything, as the changes are already in the record.
  return (
    <Overlay open animation="slide" align="bottom" label={title} onClose={onClose}>
      <EdgeSheet
        wide
        style={[{ height: is_landscape ? height : height / 2 }, is_landscape && styles.side_by_side]}
      >
        {is_landscape ? null : (
          <Text
            role="heading"
            numberOfLines={1}
            style={[typography.titleSmall, styles.title, { color: colors.text.primary }]}
          >
            {title}
          </Text>
        )}
        <HtmlEditor
          html={html}
          label={title}
          accent={colors.primary}
          onLeave={onClose}
          translate={translate}
          onChange={onChange}
        />
        <Button
          variant="transparent"
          title="OK"
          onPress={onClose}
          style={is_landscape && styles.beside}
          button_style={[styles.ok, { color: colors.primary }]}
        />
      </EdgeSheet>
    </Overlay>
  );
}

const styles = StyleSheet.create({
  frame: {
    width: '100%',
    borderWidth: 1,
    borderRadius: radii.md,
    paddingBottom: spacing.xs,
    overflow: 'hidden',
    ...elevation.low,
  },
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    paddingTop: spacing.sm,
    paddingHorizontal: spacing.md,
  },
  label: { flex: 1 },
  side_by_side: { flexDirection: 'row' },
  beside: { alignSelf: 'flex-start' },
  title: { padding: spacing.lg, paddingBottom: spacing.sm },
  ok: { fontSize: 16, fontWeight: '600' },
});
