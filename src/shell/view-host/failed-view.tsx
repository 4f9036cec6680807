import { Unreachable } from '../../../core/session/answers';
import { ErrorState, error_text } from '../../ui';
import { useConnected } from '../reconnect';
import { useTranslate } from '../translate';

/** Shown in place of a view whose definition could not be loaded. */
export function FailedView({ error, retry }: { error?: unknown; retry(): void }) {
  const translate = useTranslate();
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
