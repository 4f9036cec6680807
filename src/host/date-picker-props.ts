export interface DatePickerProps {
  kind: 'date' | 'datetime';
  value?: Date;
  min?: Date;
  title?: string;
  lang?: string;
  translate(text: string): string;
  /** Each step hands over what it has; the last one says so, and the picker's owner then takes it away. */
  onPick(value: Date, is_last: boolean): void;
  onClose(): void;
}
