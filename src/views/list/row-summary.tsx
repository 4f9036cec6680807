import { observer } from 'mobx-react-lite';
import { useMemo } from 'react';
import { StyleSheet, Text } from 'react-native';
import type { Record } from '../../../core/records/record/record';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import { ScrollView, spacing, typography, useTokens } from '../../ui';
import { CardFields } from './card-fields';
import { is_text } from './card-layout';
import { title_of } from './field-value';
import { useCardLayout } from './use-card-layout';

/** Shows which record a dialog is about, with the texts of its card. `name` is left out if the card's title has it. */
export const RowSummary = observer(({ record, name }: { record: Record; name: string }) => {
  const { colors } = useTokens();
  const screen = record.screen as SpreadsheetScreen;
  const { visible_fields } = screen;
  const texts = useMemo(() => visible_fields.filter(is_text), [visible_fields]);
  const title = title_of(record, useCardLayout(screen, texts).lead);
  return (
    <ScrollView style={styles.summary} contentContainerStyle={styles.content}>
      {[title.includes(name) ? '' : name, title].filter(Boolean).map(line => (
        <Text key={line} style={[typography.title, styles.title, { color: colors.text.primary }]}>
          {line}
        </Text>
      ))}
      <CardFields screen={screen} record={record} visible_fields={texts} />
    </ScrollView>
  );
});

const styles = StyleSheet.create({
  // Leaves room for the form below, also on a phone that lies on its side.
  summary: { flexGrow: 0, flexShrink: 1, maxHeight: '35%' },
  content: { paddingHorizontal: spacing.lg, paddingBottom: spacing.xs },
  title: { textAlign: 'center' },
});
