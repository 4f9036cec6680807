export interface DatePickerProps {
  kind: 'date' | 'datetime';
  value?: Date;
  min?: Date;
  title?: string;
  lang?: string;
  translate(text: string): string;
  /** Called for the day and then for the time, or once for both. After the last call the owner removes the picker. */
  onPick(value: Date, is_last: boolean): void;
  onClose(): void;
}
