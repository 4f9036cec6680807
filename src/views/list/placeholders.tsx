import { observer } from 'mobx-react-lite';
import { StyleSheet, Text, View } from 'react-native';
import type { Screen } from '../../../core/screens/screen/screen';
import { in_background } from '../../../core/session/requests/background';
import { useConnected } from '../../hooks/reconnect';
import { useTranslate } from '../../hooks/translate';
import {
  Button,
  EmptyState as EmptyPanel,
  ErrorState,
  Icon,
  type IconName,
  Paper,
  ShimmerBlock,
  spacing,
  typography,
  useTokens,
} from '../../ui';

/** Repeats the current search, and keeps the order, the page and the open groups. */
export const refresh = (screen: Screen) =>
  in_background(screen.do_search(undefined, false, { _preserve_groups: true }));

/** Shown when a list has no records. Only lists that scroll can be pulled down. */
export const EmptyState = observer(({ scrolls = true }: { scrolls?: boolean }) => {
  const translate = useTranslate();
  return (
    <EmptyPanel
      icon="inbox"
      title={translate('No records to show')}
      message={scrolls ? translate('Pull down to refresh') : undefined}
    />
  );
});

/** Shown when no records match the filters, or when the list waits for a first search. */
export const NoResultsState = observer(({ screen }: { screen: Screen }) => {
  const translate = useTranslate();
  const is_unsearched = !screen.data.loads.has_answer;
  return (
    <EmptyPanel
      icon={is_unsearched ? 'search' : 'search-off'}
      title={translate(is_unsearched ? 'Nothing searched for yet' : 'No results match your filters')}
      message={translate(
        is_unsearched ? 'Enter what you are looking for' : 'Try adjusting or clearing your filters',
      )}
    >
      <Button
        variant="transparent"
        size="sm"
        title={translate(is_unsearched ? 'Show all' : 'Clear filters')}
        onPress={() => screen.filters && screen.filters.show_all()}
      />
    </EmptyPanel>
  );
});

/** Icon and title for the failure of the last load. */
function useFailure(screen: Screen) {
  const translate = useTranslate();
  const connected = useConnected();
  if (screen.data.load_failure === 'refused')
    return { icon: 'error-outline' as const, title: translate("The records couldn't be loaded") };
  return {
    icon: 'cloud-off' as const,
    title: translate(connected ? "The server can't be reached" : 'You are offline'),
  };
}

/** Shown in place of records that could not be loaded. */
export const FailedState = observer(({ screen }: { screen: Screen }) => {
  const translate = useTranslate();
  const { icon, title } = useFailure(screen);
  const message =
    icon === 'cloud-off' ? translate('Check your connection and try again.') : translate('Try again later.');
  return (
    <ErrorState
      icon={icon}
      title={title}
      message={message}
      action={{ title: translate('Try again'), onPress: () => refresh(screen) }}
    />
  );
});

interface NoticeProps {
  icon: IconName;
  text: string;
  loading?: boolean;
  retry(): void;
}

function Notice({ icon, text, loading, retry }: NoticeProps) {
  const translate = useTranslate();
  const { bg, fg } = useTokens().colors.state.warning;
  return (
    <View role="alert" style={[styles.notice, { backgroundColor: bg }]}>
      <Icon name={icon} size={20} color={fg} />
      <Text style={[typography.bodySmall, styles.notice_text, { color: fg }]}>{text}</Text>
      <Button
        variant="transparent"
        size="sm"
        title={translate('Try again')}
        loading={loading}
        onPress={retry}
      />
    </View>
  );
}

/** Shown above older records when the last load failed. */
export const StaleNotice = observer(({ screen }: { screen: Screen }) => {
  const translate = useTranslate();
  const { icon, title } = useFailure(screen);
  const text = `${title}. ${translate('These records were loaded before.')}`;
  return <Notice icon={icon} text={text} loading={screen.data.loading} retry={() => refresh(screen)} />;
});

/** Shown above a view whose actions could not be loaded, to explain why there is no "Save". */
export const FailedActions = observer(({ screen }: { screen: Screen }) => {
  const translate = useTranslate();
  const retry = () => in_background(screen.loadActions(false));
  const text = translate("The actions of this view couldn't be loaded");
  return <Notice icon="error-outline" text={text} retry={retry} />;
});

/** Grey cards, shown until the first records are loaded. */
export function SkeletonList({ count = 6 }: { count?: number }) {
  const translate = useTranslate();
  return (
    <View role="status" aria-label={translate('Loading...')} style={styles.skeletons}>
      {Array.from({ length: count }, (_, place) => (
        <Paper key={place} bordered elevation="low" style={styles.skeleton}>
          <ShimmerBlock width="60%" height={16} />
          <View style={{ height: spacing.sm }} />
          <ShimmerBlock width="90%" height={12} />
          <View style={{ height: spacing.xs }} />
          <ShimmerBlock width="40%" height={12} />
        </Paper>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  notice: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    paddingLeft: spacing.md,
    paddingVertical: spacing.xs,
  },
  notice_text: { flex: 1 },
  skeletons: { flexGrow: 1, gap: spacing.sm, paddingVertical: spacing.sm },
  skeleton: { padding: spacing.md },
});
