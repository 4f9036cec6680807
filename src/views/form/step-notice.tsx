/*
 * Works out one message for the active record and draws it as a coloured bar, or nothing if there
 * is none. A lock comes before a failed step, and a failed step before a refusal by the server.
 * Only the failed step has a close button, which makes the screen forget it.
 */
import { useIsFocused } from '@react-navigation/native';
import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import { failed_step, forget_failed_step } from '../../../core/records/workflow/failed-steps';
import type { Screen } from '../../../core/screens/screen/screen';
import { useTranslate } from '../../hooks/translate';
import { fills_row, Icon, IconButton, spacing, typography, useNoToastsOver, useTokens } from '../../ui';

/**
 * Explains why a form is locked while a background step or an agent runs, and shows the error of a failed step, or why the
 * server has refused what the form shows.
 */
export const StepNotice = observer(({ screen }: { screen: Screen }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const record = screen.active_record;
  const is_locked = !!record && screen.is_record_locked(record.id);
  // Not looked up while the record is locked, so the close button can't appear beside the lock
  // message.
  const failure = record && !is_locked ? failed_step(screen, record.id) : undefined;
  const refusal = record && screen.connection.db_handler?.refusals.words_about(screen.model, record.id);
  // Stays `undefined` without a failure or refusal, so that the prefix alone is never shown.
  const error = failure ?? (refusal && `${translate('Refused by the server')}: ${refusal}`);
  // A hook, so it is called before the early return and gets its condition as an argument.
  const clear = useNoToastsOver(useIsFocused() && !screen.is_childed && (is_locked || !!error));
  if (!record || !(is_locked || error)) return null;
  const { bg, fg } = is_locked ? colors.state.info : colors.state.error;
  // Only the first wait is named, even if there are several.
  const [wait] = screen.workflow_waits_for(record.id);
  // `||` also skips empty names: with an empty node and the workflow "Approval", the text names
  // "Approval". The name is inserted through a function, because `replace` would expand a `$&` in
  // a plain string.
  const who = wait?.node || wait?.workflow || translate('A step');
  return (
    <View {...clear} role="status" style={[styles.notice, { backgroundColor: bg }]}>
      <Icon name={is_locked ? 'lock-clock' : 'error-outline'} size={20} color={fg} />
      <Text style={[typography.bodySmall, styles.words, { color: fg }]}>
        {is_locked ? translate('Locked until {node} is done.').replace('{node}', () => who) : error}
      </Text>
      {failure ? (
        <IconButton
          name="close"
          size={20}
          color={fg}
          label={translate('Close')}
          onPress={() => forget_failed_step(screen, record.id)}
        />
      ) : null}
    </View>
  );
});

const styles = StyleSheet.create({
  notice: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    paddingHorizontal: spacing.md,
    paddingVertical: spacing.sm,
  },
  words: fills_row,
});
