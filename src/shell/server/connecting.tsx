import { ActivityIndicator, StyleSheet, Text } from 'react-native';
import { Button, typography, useTokens } from '../../ui';
import { ServerPage } from './page';

interface MobileConnectingScreenProps {
  url: string;
  /** The error message; empty while the server is being probed. */
  error: string;
  onRetry(): unknown;
  onChangeServer(): unknown;
}

export function MobileConnectingScreen({ url, error, onRetry, onChangeServer }: MobileConnectingScreenProps) {
  const { colors } = useTokens();
  return (
    <ServerPage>
      <Text role="heading" style={[typography.heading, styles.centre, { color: colors.text.primary }]}>
        {error ? 'Can’t reach server' : 'Connecting…'}
      </Text>
      {error ? (
        <Text role="alert" style={[typography.body, styles.centre, { color: colors.state.error.fg }]}>
          {error}
        </Text>
      ) : (
        <ActivityIndicator size="large" color={colors.primary} />
      )}
      <Text numberOfLines={2} style={[typography.bodySmall, styles.centre, { color: colors.text.muted }]}>
        {url}
      </Text>
      {error ? <Button size="lg" title="Retry" onPress={onRetry} /> : null}
      <Button title="Use a different server" variant="transparent" onPress={onChangeServer} />
    </ServerPage>
  );
}

const styles = StyleSheet.create({ centre: { textAlign: 'center' } });
