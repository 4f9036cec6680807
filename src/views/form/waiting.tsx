import { observer } from 'mobx-react-lite';
import { StyleSheet } from 'react-native';
import type { Screen } from '../../../core/screens/screen/screen';
import { LoadingIndicator } from '../../ui';

/** The sign of an empty form. It has no veil: otherwise the page would turn grey each time a form opens. */
export const EmptyFormWaiting = () => <LoadingIndicator spinner style={styles.open} />;

/** The sign that a form is loading or busy. While only defaults are missing, the user can already type. */
export const FormWaiting = observer(({ screen, full_screen }: { screen: Screen; full_screen?: boolean }) => {
  const { active_record, data, processing } = screen;
  const is_busy = data.loading || !!processing;
  if (!is_busy && !(active_record && active_record.awaits_defaults)) return null;
  return (
    <LoadingIndicator
      spinner
      full_screen={full_screen}
      message={processing}
      style={is_busy && active_record ? undefined : styles.open}
    />
  );
});

const styles = StyleSheet.create({ open: { backgroundColor: 'transparent', pointerEvents: 'none' } });
