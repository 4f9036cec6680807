/*
 * Draws the visible fields of a record as rows of cells. The card layout gives gaps and widths in
 * columns, which become shares of the row's width here.
 */
import { observer } from 'mobx-react-lite';
import { StyleSheet, View } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import { spacing } from '../../ui';
import { FieldValue } from './field-value';
import { useCardLayout } from './use-card-layout';

interface CardFieldsProps {
  screen: SpreadsheetScreen;
  record: Record;
  visible_fields: readonly Field[];
}

/** The fields of a list's card, placed by the view's layout. */
export const CardFields = observer(({ screen, record, visible_fields }: CardFieldsProps) => {
  const { rows, columns } = useCardLayout(screen, visible_fields);
  // Of 12 columns, a cell of 3 takes 25%. A gap is a left margin, so it counts from the end of the
  // cell before and not from the card's edge.
  const share = (width: number) => `${(width * 100) / columns}%` as const;
  // A row takes its key from its first field, so it must have at least one cell.
  return rows.map(cells => (
    <View key={String(cells[0].field.id)} style={styles.row}>
      {cells.map(({ field, gap, width }) => (
        <View key={String(field.id)} style={[styles.cell, { marginLeft: share(gap), width: share(width) }]}>
          <FieldValue field={field} record={record} />
        </View>
      ))}
    </View>
  ));
});

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'flex-start' },
  cell: { paddingRight: spacing.sm },
});
