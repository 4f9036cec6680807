import { useWindowDimensions } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import {
  type CardCell,
  type CardGrid,
  card_grid,
  card_rows,
  lead_of,
  paired,
  without_title,
} from './card-layout';

/** From this width of the window on. */
const tablet = 700;

interface CardLayout {
  rows: CardCell[][];
  columns: number;
  /** Heads the cards of a view that gives them no title. */
  lead?: Field;
}

const known = new WeakMap<readonly Field[], CardGrid & { wide: boolean; layout: CardLayout }>();

/** The cards of a list share one layout: it is worked out when the fields or the grid change, not for each card. */
export function useCardLayout(screen: SpreadsheetScreen, fields: readonly Field[]): CardLayout {
  const wide = useWindowDimensions().width >= tablet;
  const { items, columns } = card_grid(screen.view_layout);
  const kept = known.get(fields);
  if (kept && kept.items === items && kept.columns === columns && kept.wide === wide) return kept.layout;
  const rows = without_title(card_rows({ items, columns }, fields), screen.mobile_record_title);
  const lead = screen.mobile_record_title ? undefined : lead_of(rows);
  const below = lead ? rows.slice(1) : rows;
  const layout = { rows: wide ? paired(below, columns) : below, columns, lead };
  known.set(fields, { items, columns, wide, layout });
  return layout;
}
