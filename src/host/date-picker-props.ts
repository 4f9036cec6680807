export interface DatePickerProps {
  kind: 'date' | 'datetime';
  value?: Date;
  min?: Date;
  /** True in filters, where the start of a day means the whole day: without a value, the time is 0:00 instead of now. */
  whole_days?: boolean;
  title?: string;
  lang?: string;
  translate(text: string): string;
  /**
   * Called once, for the day and its time. `is_last` is false if the user has left the time as it was: then the picker
   * calls `onClose` itself. Otherwise its owner removes it.
   */
  onPick(value: Date, is_last: boolean): void;
  onClose(): void;
  /** Removes the date. The picker offers this as "None". */
  onEmpty?(): void;
}
