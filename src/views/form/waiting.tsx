import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { StyleSheet } from 'react-native';
import { lacks_record } from '../../../core/records/group/loading';
import type { Screen } from '../../../core/screens/screen/screen';
import { LoadingIndicator, useBusyLook } from '../../ui';

/** The sign of a form that opens. It has no veil: otherwise the page would turn grey each time a form opens. */
export const OpeningSign = () => <LoadingIndicator spinner style={styles.open} />;

const is_busy = ({ data, processing }: Screen) => data.loading || !!processing;

/**
 * Shown until the form has its record, and the defaults of a new one. The user can already type while those are missing.
 * The host draws it, so that it is in the same place as before the form was there.
 */
export const FormOpening = observer(({ screen }: { screen: Screen }) => {
  const { active_record } = screen;
  const is_opening = active_record
    ? active_record.awaits_defaults && !is_busy(screen)
    : !lacks_record(screen.data);
  return is_opening ? <OpeningSign /> : null;
});

/** Takes all touches at once. It is seen only if the work takes longer, as on buttons. */
const BusySign = ({ full_screen, message }: { full_screen?: boolean; message: unknown }) => {
  const [since] = useState(() => performance.now());
  const is_seen = !!useBusyLook({ since });
  return (
    <LoadingIndicator
      spinner={is_seen}
      style={!is_seen && styles.clear}
      full_screen={full_screen}
      message={message}
    />
  );
};

/** The sign that a form with a record is loading or busy. */
export const FormWaiting = observer(({ screen, full_screen }: { screen: Screen; full_screen?: boolean }) =>
  screen.active_record && is_busy(screen) ? (
    <BusySign full_screen={full_screen} message={screen.processing} />
  ) : null,
);

const styles = StyleSheet.create({
  open: { backgroundColor: 'transparent', pointerEvents: 'none' },
  clear: { backgroundColor: 'transparent' },
});
