/*
 * Explains a failed load in words that depend on `load_failure`, and offers to repeat the screen's
 * search in the background.
 */
import { observer } from 'mobx-react-lite';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background } from '../../../core/session/requests/background';
import { useTranslate } from '../../hooks/translate';
import { ErrorState } from '../../ui';

/** Shown in place of a form whose record could not be loaded. An empty form would create a new record. */
export const FailedRecord = observer(({ screen }: { screen: Screen }) => {
  const translate = useTranslate();
  const retry = () => in_background(screen.do_search());
  // 'gone' has its own title and message, 'network' its own message and icon. Any other value ends
  // at 'Try again later.' with the general title and no icon set here.
  const { load_failure } = screen.data;
  const is_gone = load_failure === 'gone';
  const message = is_gone
    ? 'It may have been deleted, or you may no longer have access to it.'
    : load_failure === 'network'
      ? 'Check your connection and try again.'
      : 'Try again later.';
  return (
    <ErrorState
      icon={load_failure === 'network' ? 'cloud-off' : undefined}
      title={translate(is_gone ? "This record can't be found" : "This record couldn't be loaded")}
      message={translate(message)}
      action={{ title: translate('Try again'), onPress: retry }}
    />
  );
});
