import type { Temporal } from '../../expr/temporal';
import type { Record } from '../../records/record/record';
import type { ViewId } from '../../screens/types';

/** A moment as hosts give it: a date-time value, or a text in UTC. */
export type Moment = Temporal | Date | string | number | null | undefined;

/** A day, or a span of time, that a person has pointed at. */
export interface SlotInfo {
  start: Moment;
  end?: Moment;
  /** Where, in a host with a pointer. */
  box?: Point;
}
export interface Point {
  clientX?: number;
  clientY?: number;
}

/** What a host may pass for an entry that is no record. */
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

/** A new event waits for the choice of the view in which it is made. */
export interface TemplatePick {
  event_info: SlotInfo;
  point: Point | false;
}

export type EventTemplate = ViewId | false;
