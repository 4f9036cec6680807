export interface DatePickerProps {
  kind: 'date' | 'datetime';
  value?: Date;
  min?: Date;
  /** True in filters, where the start of a day means the whole day: without a value, the time is 0:00 instead of now. */
  whole_days?: boolean;
  title?: string;
  lang?: string;
  translate(text: string): string;
  /** Called for the day and then for the time, or once for both. After the last call the owner removes the picker. */
  onPick(value: Date, is_last: boolean): void;
  onClose(): void;
  /** Removes the date. The picker offers this as "None". */
  onEmpty?(): void;
}
