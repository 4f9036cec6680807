import { createContext, type ReactNode, useLayoutEffect, useRef } from 'react';

/** Returns when the row around a button has last moved by itself, in the time of `performance.now()`. */
export const MovedAt = createContext<() => number>(() => Number.NEGATIVE_INFINITY);

/** The latest change of a list's rows: all from this place on have moved. */
interface Move {
  from: number;
  at: number;
}

/** Notes when the rows of a list move because others have left it or have come. The first rows don't count. */
export function useMoves<Row>(rows: readonly Row[], row_key: (row: Row, index: number) => unknown) {
  const move = useRef<Move>({ from: Number.POSITIVE_INFINITY, at: 0 });
  const shown = useRef<readonly Row[]>(rows);
  useLayoutEffect(() => {
    const former = shown.current;
    shown.current = rows;
    const from = former.findIndex(
      (row, at) => at >= rows.length || row_key(row, at) !== row_key(rows[at]!, at),
    );
    if (from >= 0) move.current = { from, at: performance.now() };
  }, [rows]);
  return move;
}

export function MovingRow({
  index,
  move,
  children,
}: {
  index: number;
  move: { current: Move };
  children: ReactNode;
}) {
  const place = useRef(index);
  place.current = index;
  const moved_at = useRef(() =>
    place.current >= move.current.from ? move.current.at : Number.NEGATIVE_INFINITY,
  );
  return <MovedAt value={moved_at.current}>{children}</MovedAt>;
}
