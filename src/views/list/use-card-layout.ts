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

/** From this width of the window on. */
const tablet = 700;

interface CardLayout {
  rows: CardCell[][];
  columns: number;
  /** Heads the cards of a view that gives them no title. */
  lead?: Field;
}

type Arrange = (rows: CardCell[][], columns: number) => CardCell[][];
const as_placed: Arrange = rows => rows;

const known = new WeakMap<readonly Field[], CardGrid & { arrange: Arrange; layout: CardLayout }>();

/** The cards of a list share one layout: it is worked out when the fields or the grid change, not for each card. */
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
