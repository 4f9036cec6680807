import { useWindowDimensions } from 'react-native';
import type { Field } from '../../../core/fields/field/field';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import { useWholeRows } from '../../ui';
import {
  type CardCell,
  type CardGrid,
  card_grid,
  card_rows,
  lead_of,
  paired,
  whole_rows,
  without_title,
} from './card-layout';

/** In points: window width from which cards use the tablet layout. */
const tablet = 700;

interface CardLayout {
  rows: CardCell[][];
  columns: number;
  /** The field used as the title of the cards, if the view defines no title. */
  lead?: Field;
}

type Arrange = (rows: CardCell[][], columns: number) => CardCell[][];
const as_placed: Arrange = rows => rows;

const known = new WeakMap<readonly Field[], CardGrid & { arrange: Arrange; layout: CardLayout }>();

/** The layout of a list's cards. All cards share it, so it is computed only when the fields or the grid change. */
export function useCardLayout(screen: SpreadsheetScreen, fields: readonly Field[]): CardLayout {
  const is_wide = useWindowDimensions().width >= tablet;
  const arrange = useWholeRows() ? whole_rows : is_wide ? paired : as_placed;
  const { items, columns } = card_grid(screen.view_layout);
  const kept = known.get(fields);
  if (kept && kept.items === items && kept.columns === columns && kept.arrange === arrange)
    return kept.layout;
  const rows = without_title(card_rows({ items, columns }, fields), screen.mobile_record_title);
  const lead = screen.mobile_record_title ? undefined : lead_of(rows);
  const below = lead ? rows.slice(1) : rows;
  const layout = { rows: arrange(below, columns), columns, lead };
  known.set(fields, { items, columns, arrange, layout });
  return layout;
}
