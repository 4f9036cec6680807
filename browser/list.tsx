/*
 * Draws the loaded records of a screen as a table in which a press on a row opens its record. Two
 * limits work together: `Pages` moves through the pages that the data loads, and `rows` restricts
 * how many of the loaded records are drawn. Failure, loading and emptiness replace the table only
 * while there are no records to show.
 */
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import type { Record } from '../core/records/record/record';
import { in_background } from '../core/session/requests/background';
import type { Screen } from '../core/web';
import { Button, Failure, text_of } from './kit';

/** A view without paging loads all its records, and drawing thousands of rows at once would freeze the page. */
const rows_at_once = 200;

const Pages = observer(({ screen }: { screen: Screen }) => {
  const { data } = screen;
  const { current_page, page_qty, loading } = data;
  // A count of 0 falls back to the records at hand, so 12 loaded records without a count give "12
  // records". The paging buttons are disabled during a load, so presses can't pile up.
  const total = data.count || data.records.length;
  return (
    <>
      <span>
        {total} {total === 1 ? 'record' : 'records'}
      </span>
      {page_qty > 1 ? (
        <>
          <Button disabled={loading || current_page <= 1} onClick={() => in_background(data.prevPage())}>
            Previous page
          </Button>
          <span>
            {current_page} of {page_qty}
          </span>
          <Button
            disabled={loading || current_page >= page_qty}
            onClick={() => in_background(data.nextPage())}
          >
            Next page
          </Button>
        </>
      ) : null}
    </>
  );
});

export const List = observer(({ screen }: { screen: Screen }) => {
  const { records, loading, load_failure } = screen.data;
  // With 450 records, the table shows 200, then 400, then all, and "Show more" goes away. The
  // number is kept while the list stays mounted, also on another page.
  const [rows, set_rows] = useState(rows_at_once);
  // Buttons have no value to show, so they get no column.
  const fields = screen.fields.filter(field => field.visible && field.type !== 'button');
  // If records are still there after a failed load, they stay visible. During a new try the text
  // "Loading…" takes the place of the failure.
  if (load_failure && !loading && !records.length)
    return (
      <Failure text="The records could not be loaded." again={() => in_background(screen.do_search())} />
    );
  if (!records.length) return <div className="quiet">{loading ? 'Loading…' : 'No records'}</div>;

  function open(record: Record) {
    // The record is made active before it is opened, because the form draws the screen's
    // `active_record`.
    screen.set_active_record(record);
    in_background(screen.open_record(record));
  }
  return (
    <>
      <table className="list">
        <thead>
          <tr>
            {fields.map(field => (
              <th key={field.id}>{field.description}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {records.slice(0, rows).map(record => (
            <tr
              key={record.id}
              data-opens={screen.can_open_record || undefined}
              onClick={screen.can_open_record ? () => open(record) : undefined}
            >
              {fields.map((field, place) => {
                // A field can be hidden for one record only. Its cell is then empty but still
                // drawn, or the later cells would move under the wrong headings.
                const text = field.is_visible(record) ? text_of(field, record) : '';
                // The button in the first cell has no handler: its click bubbles up to the row,
                // which opens the record once. "Open" gives it a label when the cell has no text.
                return (
                  <td key={field.id}>
                    {/* For the keyboard; the whole row can be pressed. */}
                    {!place && screen.can_open_record ? (
                      <button type="button">{text || 'Open'}</button>
                    ) : (
                      text
                    )}
                  </td>
                );
              })}
            </tr>
          ))}
        </tbody>
      </table>
      <div className="list-foot">
        <Pages screen={screen} />
        {records.length > rows ? (
          <Button onClick={() => set_rows(rows + rows_at_once)}>Show more</Button>
        ) : null}
      </div>
    </>
  );
});
