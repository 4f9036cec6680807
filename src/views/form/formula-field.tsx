import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import { Text } from 'react-native';
import { known_to_server } from '../../../core/records/record-ids';
import { is_object } from '../../../core/session/requests/answers';
import { typography, useTokens } from '../../ui';
import type { WidgetProps } from '../widgets/types';

type Props = Pick<WidgetProps, 'field' | 'record'> & { children?: ReactNode };

/**
 * Shows "loading..." until the server has sent a computed value. 0, false and an empty text are values, too. So is
 * `undefined`, which offline changes put in place of an outdated value.
 */
export const FormulaField = observer(({ field, record, children }: Props) => {
  const { colors } = useTokens();
  const values = record.values_along(field.name);
  const value = values[field.name];
  // The server computes no values for a record that it doesn't have yet.
  const is_awaited = Object.hasOwn(values, field.name)
    ? is_object(value) && value.loading === true
    : known_to_server(record.id);
  if (!is_awaited) return children;
  return <Text style={[typography.body, { color: colors.text.muted }]}>loading...</Text>;
});
