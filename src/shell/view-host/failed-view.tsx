/*
 * Tells the user that a view didn't load and offers another try, with advice on the connection or
 * the error's own text.
 */
import { Unreachable } from '../../../core/session/requests/answers';
import { useConnected } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import { ErrorState, error_text } from '../../ui';

/** Shown in place of a view whose definition could not be loaded. */
export function FailedView({ error, retry }: { error?: unknown; retry(): void }) {
  const translate = useTranslate();
  // The hook stands before `||` because React needs it to run in each render.
  const unheard = !useConnected() || error instanceof Unreachable;
  return (
    <ErrorState
      icon={unheard ? 'cloud-off' : undefined}
      title={translate("This view couldn't be loaded")}
      message={
        unheard ? translate('Check your connection and try again.') : error ? error_text(error) : undefined
      }
      action={{ title: translate('Try again'), onPress: retry }}
    />
  );
}
