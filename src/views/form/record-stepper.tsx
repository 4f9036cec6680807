import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import { lacks_record } from '../../../core/records/group/loading';
import { saved_somewhere } from '../../../core/records/record-ids';
import type { Screen } from '../../../core/screens/screen/screen';
import type { FlipDirection } from '../../../core/screens/types';
import { useTranslate } from '../../hooks/translate';
import { IconButton, spacing, typography, useTokens } from '../../ui';
import type { AfterSave } from './after-save';

/** Buttons to the previous and next record of the list from which the form was opened. */
export const RecordStepper = observer(({ screen, after_save }: { screen: Screen; after_save: AfterSave }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const step = (direction: FlipDirection) => after_save.go_on(() => screen.request_flip(direction));
  const session = screen.flip_session;
  const record = screen.active_record;
  const has_steps = !!session && (session.has_prev() || session.has_next());
  // A record that was opened from elsewhere has no steps. Nor has a new record, unless it is a row of another one. If a
  // colleague has deleted the next record, the user can go on to the one after it.
  const has_place = record
    ? saved_somewhere(record.id) || !!screen.field_instance
    : lacks_record(screen.data);
  if (!session || !has_steps || !has_place) return null;
  return (
    <View style={styles.row}>
      <IconButton
        name="chevron-left"
        size={28}
        containerStyle={styles.arrow}
        color="primary"
        label={translate('Previous record')}
        disabled={!session.has_prev()}
        repeats="step"
        onPress={() => step('prev')}
      />
      <IconButton
        name="chevron-right"
        size={28}
        containerStyle={styles.arrow}
        color="primary"
        label={translate('Next record')}
        disabled={!session.has_next()}
        repeats="step"
        onPress={() => step('next')}
      />
      {/* Changes with each press. On a slow network, the record itself comes later. */}
      <Text
        aria-live="polite"
        // Larger text would cover the arrows.
        maxFontSizeMultiplier={1.2}
        style={[styles.place, { color: colors.text.muted }]}
      >
        {`${session.index + 1}${session.is_counted ? ` / ${session.count}` : ''}`}
      </Text>
    </View>
  );
});

const styles = StyleSheet.create({
  // Takes the free room of the bar first, until the arrows are as wide as other buttons.
  row: { flexDirection: 'row', flexGrow: 1000, maxWidth: 88 },
  // On small phones, "Save" needs the room.
  arrow: { minWidth: 28, flexGrow: 1 },
  // Below the arrows, as the bar has no room beside them.
  place: {
    ...typography.labelSmall,
    position: 'absolute',
    bottom: -4,
    left: -spacing.md,
    right: -spacing.md,
    textAlign: 'center',
    pointerEvents: 'none',
  },
});
