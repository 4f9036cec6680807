import { observer } from 'mobx-react-lite';
import { type ReactNode, useEffect, useState } from 'react';
import { Text } from 'react-native';
import { known_to_server } from '../../../core/records/record-ids';
import { is_object } from '../../../core/session/requests/answers';
import { typography, useTokens } from '../../ui';
import type { WidgetProps } from '../widgets/types';

type Props = Pick<WidgetProps, 'field' | 'record'> & { children?: ReactNode };

/** Milliseconds for which a former value may stay in sight. Most answers come sooner, and the value would flicker. */
const usual_wait = 1000;

/** True once `is_due` has been true for long. */
function useLate(is_due: boolean): boolean {
  const [is_late, set_late] = useState(false);
  useEffect(() => {
    if (!is_due) return;
    const timer = setTimeout(() => set_late(true), usual_wait);
    return () => {
      clearTimeout(timer);
      set_late(false);
    };
  }, [is_due]);
  return is_due && is_late;
}

/**
 * Shows "loading..." until the server has sent a computed value, also while it works out another one after an edit. 0, false
 * and an empty text are values, too. So is `undefined`, which offline changes put in place of an outdated value.
 */
export const FormulaField = observer(({ field, record, children }: Props) => {
  const { colors } = useTokens();
  const values = record.values_along(field.name);
  const value = values[field.name];
  const is_late = useLate(!record.screen.connection.offline_mode && record.is_outdated(field.name));
  // The server computes no values for a record that it doesn't have yet.
  const is_awaited = Object.hasOwn(values, field.name)
    ? is_object(value) && value.loading === true
    : known_to_server(record.id);
  if (!is_awaited && !is_late) return children;
  return <Text style={[typography.body, { color: colors.text.muted }]}>loading...</Text>;
});
