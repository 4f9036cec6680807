/*
 * Replaces its children with an error page once one of them throws while rendering. React delivers
 * the failure in two steps: the error first, which switches to the page, and then the component
 * stack, which is logged and added in a second render. "Try again" clears both, so the children
 * are mounted afresh; if they throw again, the page comes back.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { Button, error_text, palette, radii, SafeArea, ScrollView, spacing, typography } from '../ui';

interface Props {
  children?: ReactNode;
}

interface State {
  /**
   * The error is wrapped in an object because code can throw anything. A thrown `undefined` or
   * `null` would otherwise look like no fault at all, and the broken children would be rendered
   * again.
   */
  fault?: { error: unknown };
  info?: ErrorInfo;
}

function Trace({ title, text }: { title: string; text?: string | null }) {
  // A thrown value that is not an Error may have no stack, and the component stack is missing
  // until `componentDidCatch` has run. The title is then left out too.
  if (!text) return null;
  return (
    <>
      <Text style={styles.section}>{title}</Text>
      <Text selectable style={styles.trace}>
        {text.trim()}
      </Text>
    </>
  );
}

/** Catches render errors that no smaller boundary has caught, and shows them in place of the whole app. */
export class ErrorBoundary extends Component<Props, State> {
  override state: State = {};

  static getDerivedStateFromError(error: unknown): State {
    return { fault: { error } };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo) {
    console.error('App crashed:', error, info.componentStack);
    // React merges this into the state, so the fault set before is kept.
    this.setState({ info });
  }

  override render() {
    const { fault, info } = this.state;
    if (!fault) return this.props.children;
    return (
      <SafeArea style={styles.page}>
        <ScrollView contentContainerStyle={styles.content}>
          <View role="alert" style={styles.words}>
            <Text role="heading" style={styles.title}>
              Something went wrong
            </Text>
            <Text selectable style={styles.message}>
              {error_text(fault.error)}
            </Text>
          </View>
          <Trace title="Stack" text={(fault.error as Error | undefined)?.stack} />
          <Trace title="Component stack" text={info?.componentStack} />
          <Button
            size="lg"
            title="Try again"
            onPress={() => this.setState({ fault: undefined, info: undefined })}
          />
        </ScrollView>
      </SafeArea>
    );
  }
}

const styles = StyleSheet.create({
  page: { backgroundColor: palette.white },
  content: { padding: spacing.xl, gap: spacing.md, width: '100%', maxWidth: 720, alignSelf: 'center' },
  words: { gap: spacing.sm },
  title: { ...typography.heading, color: palette.gray900 },
  message: { ...typography.body, color: palette.red700 },
  section: {
    ...typography.labelSmall,
    color: palette.gray500,
    textTransform: 'uppercase',
    letterSpacing: 0.6,
  },
  trace: {
    fontFamily: 'monospace',
    fontSize: 11,
    lineHeight: 16,
    color: palette.gray700,
    backgroundColor: palette.gray50,
    padding: spacing.md,
    borderRadius: radii.md,
  },
});
