import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background } from '../../../core/session/requests/background';
import { useTranslate } from '../../hooks/translate';
import { IconButton, spacing, typography, useTokens } from '../../ui';

/** Below a page of records: its position in the list, and buttons to the pages before and after. */
export const ListPages = observer(({ screen }: { screen: Screen }) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const { data } = screen;
  const { current_page, page_qty, count, limit, is_counted } = data;
  if (page_qty < 2 || !limit || (!data.records.length && current_page <= 1)) return null;
  const first = data.page_start + 1;
  // A grouped list has pages of groups, but the server counts records. So the number of pages is unknown, and a page
  // that isn't full is the last one.
  const groups = screen.group_by.length
    ? data.records.filter(record => !record.groupby_parent).length
    : undefined;
  const is_last = groups === undefined ? current_page >= page_qty : groups < limit;
  if (groups !== undefined && is_last && current_page <= 1) return null;
  // While a page loads, further presses turn more pages, if the number of pages is known.
  const waits = data.loading && !(data.turn && is_counted && groups === undefined);
  const shown = is_counted ? Math.min(limit - data.deleted_here, count - first + 1) : data.records.length;
  const last = first - 1 + (groups ?? shown);
  return (
    <View style={styles.row}>
      <IconButton
        name="chevron-left"
        size={28}
        color="primary"
        label={translate('Previous page')}
        disabled={waits || current_page <= 1}
        repeats="step"
        onPress={() => in_background(data.prevPage())}
      />
      <Text style={[typography.caption, { color: colors.text.muted }]}>
        {`${first} – ${last}${groups === undefined && is_counted ? ` / ${count}` : ''}`}
      </Text>
      <IconButton
        name="chevron-right"
        size={28}
        color="primary"
        label={translate('Next page')}
        disabled={waits || is_last}
        repeats="step"
        onPress={() => in_background(data.nextPage())}
      />
    </View>
  );
});

const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: spacing.md,
    paddingTop: spacing.md,
  },
});
