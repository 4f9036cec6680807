/*
 * Swaps children that throw while React renders them for a panel with a retry button. React first
 * calls `getDerivedStateFromError`, whose state makes `render` choose the panel, and later
 * `componentDidCatch`, which logs the error. The button resets the state, so the children mount
 * afresh; if they throw again, the panel returns.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { Button } from './button';
import { palette, radii, spacing, typography } from './tokens';

interface ViewErrorBoundaryProps {
  /** Says what failed, such as the name of a route or tile. */
  label?: string;
  /** For tiles: a small box without the error message. */
  compact?: boolean;
  children?: ReactNode;
}

export function error_text(error: unknown): string {
  if (error instanceof Error && error.message) return error.message;
  // Code can throw any value: a string such as 'offline' is shown as it is, while null, a plain
  // object and an `Error` with an empty message end as 'Unknown error'. Without the `instanceof`
  // check, the last would show just its name.
  const text = error == null || error instanceof Error ? '' : String(error);
  return text && text !== '[object Object]' ? text : 'Unknown error';
}

/** Shows an error in place of a view that throws while rendering. The rest of the screen keeps working. */
export class ViewErrorBoundary extends Component<
  ViewErrorBoundaryProps,
  { hasError: boolean; error: unknown }
> {
  /**
   * `hasError` is kept apart from `error`, because null or undefined can be thrown too.
   */
  override state = { hasError: false, error: null as unknown };

  static getDerivedStateFromError(error: unknown) {
    return { hasError: true, error };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo) {
    // The compact panel leaves out the message, so there the console is where to find it.
    console.error('ViewErrorBoundary caught', this.props.label, error, info.componentStack);
  }

  override render() {
    const { label, compact, children } = this.props;
    if (!this.state.hasError) return children;
    return (
      <View role="alert" style={[styles.panel, compact ? styles.compact : styles.full]}>
        <Text style={styles.title}>This view couldn't be displayed</Text>
        {label ? <Text style={styles.label}>{label}</Text> : null}
        {compact ? null : (
          <Text selectable style={styles.message}>
            {error_text(this.state.error)}
          </Text>
        )}
        <Button
          title="Try again"
          size={compact ? 'sm' : 'md'}
          testID="view-error-retry"
          onPress={() => this.setState({ hasError: false, error: null })}
        />
      </View>
    );
  }
}

const styles = StyleSheet.create({
  panel: { alignItems: 'center', justifyContent: 'center', gap: spacing.sm, padding: spacing.lg },
  full: { flex: 1, backgroundColor: palette.white },
  compact: {
    minHeight: 96,
    margin: spacing.xs,
    borderWidth: 1,
    borderRadius: radii.md,
    borderColor: palette.gray300,
    backgroundColor: palette.gray50,
  },
  title: { ...typography.title, color: palette.red700, textAlign: 'center' },
  label: { ...typography.label, color: palette.gray700 },
  message: { ...typography.body, color: palette.gray700, textAlign: 'center', maxWidth: 480 },
});
