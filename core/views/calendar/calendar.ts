import { action, observable, observableRef } from 'mobx';
import { and_domains } from '../../expr/domain/join';
import { moment, type Temporal } from '../../expr/temporal';
import type { Domain } from '../../expr/types';
import type { Field } from '../../fields/field/field';
import type { ContextMenuOption, Style } from '../../fields/types';
import { execute_with } from '../../records/action/execute';
import { read_apart } from '../../records/group/apart';
import { has_changes } from '../../records/record/edits';
import type { Record } from '../../records/record/record';
import { replace_record } from '../../records/record/replacing';
import type { RecordId, RecordValues, StoredRow } from '../../records/types';
import type { Cell } from '../../screens/cells/fill';
import type { Screen } from '../../screens/screen/screen';
import { SpreadsheetScreen } from '../../screens/spreadsheet';
import type { ScreenCallback, SearchArgs, ViewId } from '../../screens/types';
import { missing_in } from '../../session/connection/recovery';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { own_arguments, type ScreenArguments } from '../arguments';
import * as forms from './event-forms';
import * as times from './event-times';
import { after_click, type CalendarSlot, day_key, type ModifierKeys, slot_of } from './slots';
import type {
  CalendarEvent,
  EventTemplate,
  EventTooltip,
  Moment,
  PlainEvent,
  Point,
  SlotInfo,
  TemplatePick,
} from './types';

/** Milliseconds to wait before a search, so that moving through several months causes only one. */
const search_delay = 80;

/** Milliseconds after which colleagues may have changed so much that events are read again at the next occasion. */
const soon_old = 60_000;

const month_of = (day: Temporal) => ({
  start: day.clone().startOf('month'),
  end: day.clone().endOf('month'),
});

/** A calendar: records with a start and an end. Only the events of the visible range are loaded. */
export class CalendarScreen extends SpreadsheetScreen {
  readonly start_date_field_name: string | undefined;
  readonly end_date_field_name: string | undefined;
  readonly event_title_field_name: string;
  readonly tooltip_field_name: string | false;

  @observableRef accessor view_types = ['month', 'week', 'day', 'agenda', 'work_week'];
  @observable accessor initial_view = 'month';
  @observable accessor currentView = 'month';
  @observableRef accessor currentDate: Moment = moment();
  @observableRef accessor calendarVisibleRange: { start: Moment; end: Moment } | null = month_of(moment());
  /** The day on which the user last came to this calendar. */
  private today = moment();
  /** The selected day. Its events stay loaded when the user switches to another month. */
  chosen_day: Moment | false = false;
  /** Increases when hosts must draw the events again. */
  @observable accessor calendarEventsKey = 0;
  @observableRef accessor selectedSlots: readonly CalendarSlot[] = [];
  @observableRef accessor lastClickedSlot: CalendarSlot | null = null;
  @observableRef accessor template_pick: TemplatePick | null = null;
  /** Set while the search for a new range waits for `search_delay`. */
  @observableRef accessor _calendarRangeSearchTimeout: ReturnType<typeof setTimeout> | null = null;

  constructor(...given: ScreenArguments) {
    super(...own_arguments(given, 13));
    const [, view] = given;
    this.start_date_field_name = view.event_start_date;
    this.end_date_field_name = view.event_end_date;
    this.event_title_field_name = view.event_title || 'rec_name';
    this.tooltip_field_name = view.tooltip_field || false;
  }

  /** Turns paging off: all events of the range are loaded at once. */
  override setup(...[view, ...others]: Parameters<SpreadsheetScreen['setup']>): void {
    const unpaged = { ...view, pagination_enabled: false, default_page_size: 0, page_size_options: [] };
    super.setup(unpaged, ...others);
  }

  // The visible range.
  getCalendarRangeDomain(): Domain {
    return times.range_domain(this);
  }
  /** A month has no place for groups. The list of a read-only calendar has. */
  override get group_by_fields(): Field[] {
    return this.type === 'list' ? super.group_by_fields : [];
  }
  override get_search_args(): SearchArgs {
    const args = { ...super.get_search_args(), ...(this.type !== 'list' && { group_by: [] }) };
    const range = this.getCalendarRangeDomain();
    return range.length ? { ...args, search: and_domains(range, args.search) } : args;
  }
  @action setCalendarVisibleRange(start: Moment, end: Moment): void {
    if (start && end && this.is_visible({ start, end })) return;
    if (this._calendarRangeSearchTimeout) clearTimeout(this._calendarRangeSearchTimeout);
    this._calendarRangeSearchTimeout = null;
    this.calendarVisibleRange = start && end ? { start, end } : null;
    // A first search that has not begun yet will have this range.
    if (!this.calendarVisibleRange || !this.running_search) return;
    this._calendarRangeSearchTimeout = setTimeout(() => {
      this._calendarRangeSearchTimeout = null;
      // A list would show the old events as those of the new range, even if the search fails.
      if (this.type === 'list') this.data.clearRecords();
      in_background(this.do_search());
    }, search_delay);
  }
  private is_visible(range: { start: Moment; end: Moment }): boolean {
    const { calendarVisibleRange: shown } = this;
    const is_same = (one: Moment, other: Moment) => times.moment_of(one).isSame(times.moment_of(other));
    return !!shown && is_same(shown.start, range.start) && is_same(shown.end, range.end);
  }
  /** A calendar that showed today when the user left it shows the new day when they return. */
  @action private follow_day(): void {
    const { today: former } = this;
    this.today = moment();
    if (this.today.isSame(former, 'day') || !times.moment_of(this.currentDate).isSame(former, 'day')) return;
    this.currentDate = this.today;
    if (this.is_visible(month_of(former))) this.calendarVisibleRange = month_of(this.today);
  }
  override catch_up(since?: number): void {
    this.follow_day();
    super.catch_up(since);
  }
  override follow(...given: Parameters<SpreadsheetScreen['follow']>): Promise<void> {
    this.follow_day();
    return super.follow(...given);
  }
  @action setCurrentView(view: string): void {
    this.currentView = view;
  }
  @action setCurrentDate(date: Moment): void {
    this.currentDate = date;
    this.read_if_old();
  }
  /**
   * The calendar may have been in sight for hours. Before the user books a day, it must show what colleagues have booked
   * since.
   */
  private read_if_old(): void {
    const { latest } = this.data.loads;
    // The clock of the device may have been set back.
    const is_old = !!latest && Math.abs(Date.now() - latest.began_at) > soon_old;
    if (is_old && !this._calendarRangeSearchTimeout)
      in_background(this.do_search(undefined, false, { unasked: true }));
  }

  // Events.
  override get rows_in_order(): readonly Record[] | undefined {
    return this.type === 'list' ? undefined : times.by_day(this);
  }
  get start_date_field(): Field | undefined {
    return this.get_field_by_original_name(this.start_date_field_name ?? '');
  }
  get end_date_field(): Field | undefined {
    return this.get_field_by_original_name(this.end_date_field_name ?? '');
  }
  get event_title_field(): Field | undefined {
    return this.get_field_by_original_name(this.event_title_field_name);
  }
  get tooltip_field(): Field | undefined {
    return this.get_field_by_original_name(this.tooltip_field_name || '');
  }
  get all_day_events(): boolean {
    return this.start_date_field?.type === 'date' && this.end_date_field?.type === 'date';
  }
  _isRecord(event: CalendarEvent | null | undefined): event is Record {
    return typeof (event as Record | undefined)?.get_value === 'function';
  }
  get_start_date_value(event?: CalendarEvent | null): Temporal | null {
    return times.start_of(this, event);
  }
  get_end_date_value(event?: CalendarEvent | null, start?: Temporal | null): Temporal | null {
    return times.end_of(this, event, start);
  }
  get_title_value(event?: CalendarEvent | null): string {
    if (!event) return '';
    const title = this._isRecord(event) ? this.title_of(event) : String(event.title ?? '');
    const has_hours = ['week', 'work_week', 'day'].includes(this.currentView);
    const has_time = !has_hours && this.start_date_field?.type !== 'date';
    const start = title && has_time && this.get_start_date_value(event);
    return start ? `${start.clone().local().format('HH:mm')} ${title}` : title;
  }
  private title_of(record: Record): string {
    if (this.event_title_field_name === 'rec_name') return String(record.get_value('rec_name') ?? '');
    return this.event_title_field?.get_string_value(record) || '';
  }
  get_event_style(event?: CalendarEvent | null): Style {
    if (!this._isRecord(event)) return {};
    return this.record_style
      ? event.get_style(this.event_title_field_name)
      : event.get_workflow_state_style();
  }
  get_tooltip_content(event?: CalendarEvent | null): EventTooltip | null {
    if (!this._isRecord(event)) return null;
    const content = this.tooltip_field?.get_string_value(event) || '';
    if (content.trim()) return { type: 'markdown', content };
    const entries = this.fields
      .filter(field => field.visible && field.is_visible(event))
      .map(field => ({
        key: field.name,
        label: field.description || field.name,
        value: field.get_string_value(event) || '',
      }))
      .filter(({ value }) => value);
    return entries.length ? { type: 'fields', entries } : null;
  }

  // The forms of events.
  get can_open_event(): boolean {
    return !!(this.default_open_view_id || this.default_open_view_field || this.default_action);
  }
  get can_create_event(): boolean {
    const has_form = this.uses_template_picker || !!(this.default_new_view_id || this.default_action);
    return this.allow_create && has_form;
  }
  _event_form_action(
    records: readonly Record[],
    template: EventTemplate = false,
  ): forms.EventFormAction | false {
    return forms.form_action(this, records, template);
  }
  async open_event_form(
    records: readonly Record[],
    initialize_callback: ScreenCallback = false,
    template: EventTemplate = false,
  ): Promise<unknown> {
    const chosen = this._event_form_action(records, template);
    if (!chosen) return;
    return execute_with(chosen.action, records, chosen.extra_search, { modal: true, initialize_callback });
  }
  view_event_detail(records: readonly Record[]): void {
    const [event] = records;
    if (!event || !this.can_open_event) return;
    const follow = (form: Screen) => forms.follow_event_form(this, event, form);
    in_background(this.open_event_form(records, follow));
  }
  new_event(info: SlotInfo, point: Point | false = false): Promise<unknown> | undefined {
    if (!this.can_create_event) return;
    if (!this.uses_template_picker) return this._open_new_event_form(info);
    this.request_template_pick(info, point);
  }
  @action request_template_pick(info: SlotInfo, point: Point | false = false): void {
    const { clientX, clientY } = (info.box?.clientX !== undefined ? info.box : point) || {};
    this.template_pick = {
      event_info: info,
      point: clientX === undefined ? false : { clientX, clientY },
    };
  }
  @action cancel_template_pick(): void {
    this.template_pick = null;
  }
  @action async pick_event_template(template?: ViewId): Promise<unknown> {
    const pick = this.template_pick;
    this.template_pick = null;
    return pick && template ? this._open_new_event_form(pick.event_info, template) : false;
  }
  _open_new_event_form(info: SlotInfo, template: EventTemplate = false): Promise<unknown> {
    const fill = (form: Screen) => forms.fill_new_form(this, form, info, template);
    return this.open_event_form([], fill, template);
  }

  /** Shows what a form has saved. The values count as the server's, so that a later move doesn't send them again. */
  @action take_saved(id: RecordId, values: RecordValues): void {
    const record = this.data.get_record_by_id(id);
    if (record) replace_record(this, record, { ...record._values, ...values });
    else this.data.addRecord({ values: { ...values, id } });
    this.read_if_old();
    // A load that is under way may lack this event; `note_placed` keeps it. If it lies in another month, hosts don't
    // show it.
    this.data.loads.note_placed(id);
    this.redraw_events();
    in_background(this.refresh_event(id));
  }
  /**
   * Reads an event again, as this view has it. Its colour may depend on values that the form lacks, or the event may be
   * gone.
   */
  async refresh_event(id: RecordId): Promise<StoredRow | undefined | Failure> {
    const asked = this.data.get_record_by_id(id);
    const read_again = () => this.refresh_event(id);
    const again = missing_in(this, `event ${id}`, read_again);
    const row = await read_apart(this.data, [['id', '=', id]], { again, _view_context: this.context });
    const record = this.data.get_record_by_id(id);
    if (record && asked && record !== asked) return read_again();
    // While a move is being saved, the server may still have the former place. The event is read again after that move.
    const is_read = !(row instanceof Failure);
    if (is_read && record && record === asked && !has_changes(record)) {
      if (row) replace_record(this, record, row);
      else this.data.removeRecords([record]);
    }
    this.redraw_events();
    if (this.data.show_records_count) in_background(this.data.getRecordsCount());
    return row;
  }
  @action redraw_events(): void {
    this.calendarEventsKey++;
  }

  // Moving an event.
  _toStorageEndDate(start: Moment, end: Moment): Temporal | undefined {
    return times.storage_end(this, start, end);
  }
  updateEventTimes(
    event: CalendarEvent | null | undefined,
    start: Moment,
    end: Moment,
    { isResize = false }: { isResize?: boolean } = {},
  ): Promise<false | undefined> {
    return times.update_times(this, event, start, end, isResize);
  }
  /** Whether hosts offer to move the event. */
  can_move_event(event: Record): boolean {
    return !!this.default_save_action && times.may_move(this, event);
  }
  /**
   * Moves an event to another start. It keeps its current length, which a colleague may have changed while the user
   * chose.
   */
  move_event(event: Record, start: Moment): Promise<false | undefined> {
    const current = this.get_record_by_id(event.id) ?? event;
    return this.updateEventTimes(current, start, times.end_if_moved(this, current, start));
  }

  // Slots: days and times that the user selects by clicks, in hosts with a mouse.
  _slotFromInfo(info?: SlotInfo | null): CalendarSlot | null {
    return slot_of(info);
  }
  _dateKey(date: Temporal): string {
    return day_key(date);
  }
  @action onSlotClick(info: SlotInfo, keys: ModifierKeys = {}): void {
    const slot = this._slotFromInfo(info);
    if (!slot) return;
    this.selectedSlots = after_click(this, slot, keys);
    this.lastClickedSlot = slot;
  }
  override get_context_menu_options(info?: SlotInfo | PlainEvent | Cell | null): ContextMenuOption[] {
    if (!info || !('start' in info) || !info.start || this.currentView !== 'month') return [];
    const open_day = () => {
      this.setCurrentView('day');
      this.setCurrentDate(times.moment_of(info.start));
    };
    return [{ label: 'Open day', action: open_day }];
  }
  openSlotContextMenu(info: SlotInfo, event: Event): void {
    const menu = this.group.context_menu_handler;
    if (menu) menu.open(this, event.target, info, '', event);
  }
}
