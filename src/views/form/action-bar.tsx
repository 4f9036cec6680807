import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import type { Action } from '../../../core/records/action/action';
import { busy_of, busy_of_menu } from '../../../core/records/action/execute';
import { lacks_record } from '../../../core/records/group/loading';
import { known_to_server } from '../../../core/records/record-ids';
import { may_delete } from '../../../core/screens/may-change';
import type { Screen } from '../../../core/screens/screen/screen';
import { record_actions, run_record_action } from '../../../core/screens/screen/view-group';
import { in_background } from '../../../core/session/requests/background';
import { RecordChatButton } from '../../chat/rooms/record-chat';
import { useTranslate } from '../../hooks/translate';
import {
  Button,
  elevation,
  Icon,
  IconButton,
  Paper,
  Sideways,
  spacing,
  useIsPhoneLandscape,
  useTokens,
} from '../../ui';
import { ActionButton, is_action_visible } from '../list/action-button';
import { SelectionList } from '../widgets/selection-list';
import { useLeaveAfterDeletion } from './after-deletion';
import { useAfterSave } from './after-save';
import { useLeaveForm } from './leave-form';
import { RecordStepper } from './record-stepper';

/** In points: room for one button with a name. */
const least_for_names = 130;

/** The list in a form whose rows the user has ticked. */
const list_with_ticks = ({ active_record, data }: Screen) =>
  data.o2m_fields
    .filter(field => active_record && field.is_visible(active_record))
    .map(field => field.list_screen)
    .find(list => !!list?.delete_action && !!list.selected_records?.length);

/** The bar of a form: "Save" and the other actions as buttons, and the less common ones in a menu. */
export const FormActionBar = observer(({ screen }: { screen: Screen }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const [open, set_open] = useState(false);
  const is_landscape = useIsPhoneLandscape();
  const { width } = useWindowDimensions();
  const is_narrow = width < 480;
  // On small phones a word like "Guardar" needs the room of its icon, and on the smallest ones also "Save".
  const has_icon = ({ button_icon, rec_name }: Action) =>
    button_icon && width >= (rec_name.length < 6 ? 360 : 390);
  const note_deletion = useLeaveAfterDeletion(screen);

  // Actions are about the record that the user sees. Until its fields are there, the bar has only the way back.
  const has_fields = !screen.loadingFields && !screen.load_failed;
  const is_loaded = has_fields && !!screen.active_record && !lacks_record(screen.data);
  const { delete_action } = screen;
  // A list in the form may be longer than the window. Then this is the only "Delete" that the user sees.
  const ticked = list_with_ticks(screen);
  const remove = ticked ? ticked.delete_action : delete_action;
  const buttons = screen.button_actions.filter(
    action => is_loaded && action !== delete_action && is_action_visible(action, screen),
  );
  const deletes =
    is_loaded &&
    remove &&
    may_delete(ticked ?? screen, ticked ? ticked.selected_records : screen.loaded_records) &&
    is_action_visible(remove, ticked ?? screen);
  const options = record_actions(screen).filter(
    action => is_loaded && !action.floating_button && action.type !== 'delete_record',
  );
  const after_save = useAfterSave(screen);
  const { run } = after_save;
  const leave = useLeaveForm(screen, after_save);
  const has_list = !screen.modal && !!screen.back_view_id;
  const has_chat =
    is_loaded &&
    !screen.modal &&
    !!screen.chat_enabled &&
    !!screen.active_record &&
    known_to_server(screen.active_record.id);
  // The buttons can arrive after the fields. In a dialog, which is centred, they would then move the fields up.
  const keeps_room =
    is_loaded && !!screen.modal && screen.initialize_actions && screen.actions_failed === undefined;
  if (!buttons.length && !deletes && !options.length && !has_list && !has_chat && !keeps_room) return null;
  const others = buttons.filter(({ default_save }) => !default_save);
  const icons = [deletes, has_chat, options.length].filter(Boolean).length;
  const save = buttons
    .filter(({ default_save }) => default_save)
    .map(action => (
      <Button
        key={action.id}
        title={action.rec_name}
        busy={busy_of(action)}
        icon={
          has_icon(action) ? (
            <Icon name={action.button_icon} size={18} color={colors.text.inverse} />
          ) : undefined
        }
        onPress={() => run(action)}
        style={styles.save}
      />
    ));
  return (
    <Paper
      style={[
        styles.bar,
        !!screen.modal &&
          (is_landscape ? styles.beside_close : [styles.foot, { borderColor: colors.border.subtle }]),
        !options.length && !has_chat && styles.ends_in_button,
      ]}
    >
      {has_list ? (
        <IconButton
          name="arrow-back"
          size={24}
          color="primary"
          label={translate('Back to the list')}
          containerStyle={styles.back}
          onPress={leave}
        />
      ) : null}
      {screen.modal ? null : save}
      <RecordStepper screen={screen} after_save={after_save} />
      <View style={[styles.rest, { minWidth: 44 * icons + (others.length && least_for_names) }]}>
        <Sideways
          color={colors.primary}
          ground={colors.surface.default}
          contentContainerStyle={[styles.actions, !!screen.modal && styles.at_end]}
        >
          {screen.modal ? save : null}
          {others.map(action => (
            <ActionButton
              key={action.id}
              action={action}
              color={colors.primary}
              onPress={() => run(action)}
            />
          ))}
          {deletes ? (
            <ActionButton
              brief={is_narrow}
              action={remove}
              color={colors.state.error.border}
              onPress={() => {
                if (!ticked) note_deletion();
                run(remove);
              }}
            />
          ) : null}
        </Sideways>
        {has_chat ? <RecordChatButton screen={screen} /> : null}
        {options.length ? (
          <IconButton
            name="more-vert"
            size={22}
            color="primary"
            label={translate('Actions')}
            busy={busy_of_menu(options)}
            onPress={() => set_open(true)}
          />
        ) : null}
      </View>
      <SelectionList
        open={open}
        title={translate('Actions')}
        options={options}
        rec_name="description"
        onClose={() => set_open(false)}
        itemCallback={(action: Action) => {
          set_open(false);
          in_background(run_record_action(action));
        }}
      />
    </Paper>
  );
});

const styles = StyleSheet.create({
  bar: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    alignContent: 'center',
    minHeight: 52,
    paddingHorizontal: 2,
    paddingVertical: spacing.xs,
    borderRadius: 0,
    // Above the form, so that the bar's shadow is visible.
    zIndex: 1,
  },
  // In a dialog the bar is below the form. In landscape there is no room for it, so it is beside the close button.
  beside_close: { position: 'absolute', top: 0, right: 0, width: '80%', ...elevation.none },
  // Before its buttons arrive, the bar is as high as with them.
  foot: { minHeight: 44 + 2 * spacing.xs + 1, paddingVertical: spacing.xs, borderTopWidth: 1 },
  // Icon buttons have their own padding. A text button at the end needs this one.
  ends_in_button: { paddingRight: spacing.md },
  // "Save" comes first, at the left, and is always whole. The buttons to its right appear and disappear with the first
  // save of a record, and must not move it. If there is no room for them, they get a row of their own.
  back: { minWidth: 40 },
  save: { paddingHorizontal: spacing.md },
  rest: { flex: 1, flexDirection: 'row', alignItems: 'center' },
  // In a dialog, the buttons are at the right, as in other dialogs.
  actions: { flexGrow: 1, alignItems: 'center' },
  at_end: { justifyContent: 'flex-end' },
});
