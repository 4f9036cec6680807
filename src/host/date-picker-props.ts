export interface DatePickerProps {
  kind: 'date' | 'datetime';
  value?: Date;
  min?: Date;
  title?: string;
  lang?: string;
  translate(text: string): string;
  /**
   * Called after each step with the date so far: first the day, then the time. After the last step the owner removes
   * the picker.
   */
  onPick(value: Date, is_last: boolean): void;
  onClose(): void;
}
