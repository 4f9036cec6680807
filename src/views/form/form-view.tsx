import { computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import { type ReactElement, useEffect, useMemo, useRef } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { Field as FieldModel } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import type { FormScreen } from '../../../core/screens/form';
import type { Screen } from '../../../core/screens/screen/screen';
import { useIsAboveKeyboard } from '../../host/above-keyboard';
import { spacing, typography, useTokens, useVisibleInput, VirtualList } from '../../ui';
import { useBreakpoint } from '../grid/grid';
import type { OpenCamera } from '../widgets/types';
import { FormField } from './form-field';
import { FormFocus } from './form-focus';
import { useNoKeyboardWhileSaving } from './no-keyboard-while-saving';
import { StepNotice } from './step-notice';
import { useTopOfRecord } from './use-top-of-record';
import { FormWaiting } from './waiting';
import { WorkflowArea } from './workflow-area';

interface FormViewProps {
  screen: Screen;
  openCamera?: OpenCamera;
  enable_auto_scroll?: boolean;
  /** Shown above the fields, except in a dialog. */
  custom_header?: ReactElement;
  /** Called by the return key of a text field. Without it, the key closes the keyboard. */
  onSubmit?(): void;
}

interface RowProps extends Pick<FormViewProps, 'openCamera' | 'onSubmit'> {
  field: FieldModel;
  record: Record;
  focus: FormFocus;
}

/** One row of the form. It observes only its own field, so typing in one doesn't redraw the others. */
const FormRow = observer(({ field, record, focus, ...form }: RowProps) => {
  const is_focused = useMemo(() => computed(() => focus.name === field.name), [focus, field]);
  if (!field.is_visible(record)) return null;
  return (
    <View style={[styles.row, field.type === 'divider' && styles.section]}>
      <FormField
        plain
        field={field}
        record={record}
        focusedField={is_focused.get() ? field.name : undefined}
        setFocus={focus.setFocus}
        focusNextField={focus.focusNextField}
        {...form}
      />
    </View>
  );
});

/** The fields in their order on the screen. Fields that float in a layout come first or last here. */
function fields_of(screen: Screen): readonly FieldModel[] {
  const { top_floating_fields = [], visible_fields, bottom_floating_fields = [] } = screen as FormScreen;
  return [...top_floating_fields, ...visible_fields, ...bottom_floating_fields];
}

/** A form without a layout: the fields of a record, one below the other. */
export const FormView = observer((props: FormViewProps) => {
  const { screen, openCamera, enable_auto_scroll = true, custom_header, onSubmit } = props;
  const { colors } = useTokens();
  const focus = useMemo(() => new FormFocus(() => fields_of(screen)), [screen]);
  // A widget takes the focus when it is drawn with it. Without a network, some fields have no widget until their value is
  // on the device. So the form forgets the focus after each drawing, or a picker would open much later.
  useEffect(() => focus.setFocus(''), [focus, focus.name]);
  const { active_record, modal, title, workflow } = screen;
  const list = useRef<VirtualList<FieldModel>>(null);
  const is_above_keyboard = useIsAboveKeyboard();
  const keep_input_visible = useVisibleInput(list);
  useBreakpoint(screen);
  useNoKeyboardWhileSaving(screen);
  useTopOfRecord(active_record, screen.running_search, () =>
    list.current?.scrollToOffset({ offset: 0, animated: false }),
  );

  const offered: readonly FieldModel[] = workflow ? workflow.visible_buttons : [];
  // Fields that are not visible, such as buttons of other states, keep their rows. An additional row would redraw the
  // last one, and so close its list.
  const fields = fields_of(screen);
  const drawn_apart = offered.some(button => !fields.includes(button));

  const header = modal ? (
    <Text role="heading" style={[typography.heading, styles.title, { color: colors.text.primary }]}>
      {String(title ?? '').slice(0, 100)}...
    </Text>
  ) : (
    custom_header
  );
  return (
    <View style={modal ? styles.fit : styles.fill}>
      <StepNotice screen={screen} />
      {fields.length && active_record ? (
        <VirtualList
          ref={list}
          rows={fields}
          style={modal ? styles.fit : undefined}
          row_key={field => field.name}
          ListHeaderComponent={header}
          contentContainerStyle={styles.content}
          automaticallyAdjustKeyboardInsets={enable_auto_scroll && !is_above_keyboard}
          onLayout={keep_input_visible}
          render_row={field => (
            <FormRow
              field={field}
              record={active_record}
              focus={focus}
              openCamera={openCamera}
              onSubmit={onSubmit}
            />
          )}
        />
      ) : null}
      {drawn_apart ? (
        <WorkflowArea
          screen={screen}
          record={active_record}
          renderButton={field => <FormField field={field} record={active_record} />}
        />
      ) : null}
      <FormWaiting screen={screen} />
    </View>
  );
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  // A dialog is as high as its fields, but no higher than the window.
  fit: { flexGrow: 0, flexShrink: 1, flexBasis: 'auto' },
  title: { textAlign: 'center', paddingHorizontal: spacing.lg, paddingBottom: spacing.lg },
  // Very long lines are hard to read on a wide window.
  content: { padding: spacing.lg, width: '100%', maxWidth: 720, alignSelf: 'center' },
  row: { marginBottom: spacing.md },
  section: { marginTop: spacing.sm },
});
