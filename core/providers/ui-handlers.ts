import { action, observable, observableRef } from 'mobx';
import type { Field } from '../fields/field/field';
import type { ContextMenuOption, PickedFile } from '../fields/types';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { in_background } from '../session/requests/background';

/** An option as the host draws it. Pressing it runs its action and closes the menu. */
interface WiredOption extends ContextMenuOption {
  onClick?: () => void;
  children?: WiredOption[];
}

interface ContextMenuSource {
  get_context_menu_options(item: unknown): ContextMenuOption[] | null | undefined;
}

/** The one context menu of the application. It is open while `target_element` is set. */
export class ContextMenuHandler {
  @observableRef accessor source_object: ContextMenuSource | false = false;
  @observableRef accessor target_element: unknown = false;
  @observableRef accessor active_record: unknown = false;
  @observable accessor title = '';
  @observableRef accessor current_event: unknown = false;
  @observableRef accessor options: WiredOption[] = [];

  @action open(
    source: ContextMenuSource,
    target: unknown,
    record: unknown = false,
    title = '',
    event: unknown = false,
  ) {
    this.source_object = source;
    this.target_element = target;
    if (record) this.active_record = record;
    this.current_event = event;
    this.title = title;
    this.options = this.wire(source.get_context_menu_options(record) ?? []);
  }

  /** The title and the options stay, because the closing animation still shows them. */
  @action close() {
    this.source_object = false;
    this.target_element = false;
    this.active_record = false;
    this.current_event = false;
  }

  @action set_source_object(source: ContextMenuSource | false) {
    this.source_object = source;
  }

  private wire(options: ContextMenuOption[]): WiredOption[] {
    return options.map(option => {
      const wired: WiredOption = { ...option };
      if (option.children?.length) wired.children = this.wire(option.children);
      const run = option.action;
      if (run) {
        wired.onClick = () => {
          run();
          this.close();
        };
      }
      return wired;
    });
  }
}

/** Asks the host to capture something for a field of a record. */
class CaptureHandler {
  @observableRef accessor field: Field | false = false;
  @observableRef accessor record: Record | false = false;
  @observable accessor active = false;

  @action open(field: Field, record: Record) {
    this.field = field;
    this.record = record;
    this.active = true;
  }

  @action close() {
    this.field = false;
    this.record = false;
    this.active = false;
  }
}

export class AttachmentCaptureHandler extends CaptureHandler {
  /** Set as soon as the user has chosen a file. It is unsaved work until the record has it. */
  file?: PickedFile;

  @action override close() {
    super.close();
    this.file = undefined;
  }
  /** Keeps the chosen file. It is sent when its user is back. */
  put_aside() {
    const { field, record, file } = this;
    if (!field || !record || !file) return;
    in_background(field.layout_screen!.attachment_handler.put_aside(file, record, field.id));
  }
}

/** The text is set while the user writes it, and is unsaved work like that of any field. */
export class NoteCaptureHandler extends CaptureHandler {
  @observable accessor text = '';
  @observableRef accessor label: number | string | null = null;

  @action override close() {
    super.close();
    this.text = '';
    this.label = null;
  }
  /** The view whose record the unfinished comment is about. */
  get commented_screen(): Screen | undefined {
    const screen = this.text.trim() && this.field ? this.field.layout_screen : undefined;
    return screen?.root_screen;
  }
}
