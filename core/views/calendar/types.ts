import type { Temporal } from '../../expr/temporal';
import type { Record } from '../../records/record/record';
import type { ViewId } from '../../screens/types';

/** A moment as hosts give it: a date-time value, or a text in UTC. */
export type Moment = Temporal | Date | string | number | null | undefined;

/** A day, or a span of time, that the user has clicked or selected. */
export interface SlotInfo {
  start: Moment;
  end?: Moment;
  /** The position of the click, in hosts with a pointer. */
  box?: Point;
}
export interface Point {
  clientX?: number;
  clientY?: number;
}

/** An event that is no record, as hosts may pass it. */
export interface PlainEvent {
  id?: number;
  start?: Moment;
  end?: Moment;
  title?: string;
}
export type CalendarEvent = Record | PlainEvent;

export type EventTooltip =
  | { type: 'markdown'; content: string }
  | { type: 'fields'; entries: { key: string; label: string; value: string }[] };

/** A new event, while the user chooses the view to create it in. */
export interface TemplatePick {
  event_info: SlotInfo;
  point: Point | false;
}

export type EventTemplate = ViewId | false;
