import { observable, runInAction } from 'mobx';
import { findTags, mark_as_loading, setImgPlaceholders } from '../expr/common/html';
import { start_tags } from '../expr/common/html-scanner';
import { environment } from '../expr/environment';
import type { Field } from '../fields/field/field';
import type { Record } from '../records/record/record';
import { Screen } from '../screens/screen/screen';
import { type Missing, missing_in } from '../session/connection/recovery';
import { in_background } from '../session/requests/background';
import { Failure, tell_refusal } from '../session/requests/failures';
import { latest_only } from '../session/requests/latest';
import { ask, object_with_text } from '../session/requests/reading';
import { own_arguments, type ScreenArguments } from './arguments';

const is_page = object_with_text<{ content: string }>('content');

/** An HTML page. The server renders it from the records, or a field of the first record holds it. */
export class HTMLScreen extends Screen {
  readonly template_source: string | undefined;
  @observable accessor template_field: string;
  private readonly renderings = latest_only();
  /** The latest answer of the server, without pictures. */
  private rendered?: string;
  /** If a picture can't be read, this renders the whole page again later. */
  private pictures?: Missing;

  constructor(...given: ScreenArguments) {
    super(...own_arguments(given));
    const [, { html }] = given;
    this.template_source = html?.template_source;
    this.template_field = html?.template_field || '';
    this.processing = true;
    this.on_load_data = (_screen, records) => in_background(this.render_template(records));
  }

  /**
   * The view's template has placeholders that the user must not see. Until the server has rendered it, the former page
   * stays.
   */
  override setup(...[view, ...others]: Parameters<Screen['setup']>): void {
    const own_view = { ...view, view_template: this.view_template || '' };
    super.setup(own_view, ...others);
  }

  setViewTemplate(html: string): void {
    this.view_template = html;
  }

  get template_field_object(): Field | false {
    return (this.template_field && this.get_field_by_name(this.template_field)) || false;
  }
  /** The HTML to show. */
  get content(): string {
    const field = this.template_field_object;
    const record = this.active_record;
    if (this.template_source === 'view_field' && field && record && record.id) {
      return String(field.get_value(record) ?? '');
    }
    return this.view_template || '';
  }

  /** Shows the page at once, and again when its pictures are loaded. Gives the page with its pictures. */
  async render_template(records: readonly Record[] = []): Promise<string | undefined> {
    const is_latest = this.renderings();
    this.pictures = missing_in(this, 'pictures', () => this.render_template());
    if (!this.content) this.processing = true;
    const ids = (records.length ? records : this.data.records).map(({ id }) => id);
    const answer = await ask(
      this.connection,
      '/view/render_html_content',
      { ids, view_id: this.id },
      is_page,
      { again: missing_in(this, 'page', () => this.render_template(records)) },
    );
    if (!is_latest()) return;
    if (answer instanceof Failure) tell_refusal(this.connection, answer);
    const content = answer instanceof Failure ? undefined : answer.content;
    const in_browser = environment() === 'web';
    runInAction(() => {
      this.processing = false;
      // A page that is read again often is the same. Without its pictures, it would jump.
      if (content !== undefined && content !== this.rendered)
        this.setViewTemplate(in_browser ? setImgPlaceholders(content) : content);
      this.rendered = content ?? this.rendered;
      // After a failure, a page that is already shown stays. Only an empty screen shows the failure.
      this.load_failed = content === undefined && !this.content;
    });
    if (content === undefined) return;
    const page = await (in_browser ? this.filled_page(content) : this.filled_text(content));
    if (is_latest()) this.setViewTemplate(page);
    return page;
  }

  /** Adds the pictures by editing the text, as the phone has no DOM. */
  async render_mobile_images(html: string): Promise<string> {
    const page = await this.filled_text(html);
    this.setViewTemplate(page);
    return page;
  }
  private async filled_text(html: string): Promise<string> {
    const pictures = [...start_tags(html)].filter(
      ({ name, attributes }) => name === 'img' && attributes.get('id'),
    );
    const filled = await Promise.all(
      pictures.map(({ from, to }) => this.get_mobile_image(html.slice(from, to))),
    );
    let at = 0;
    const pieces = pictures.flatMap(({ from, to }, index) => {
      const before = html.slice(at, from);
      at = to;
      return [before, filled[index]![1]];
    });
    return [...pieces, html.slice(at)].join('');
  }
  /** Gives the tag as it was, and the tag with its picture if there is one. */
  async get_mobile_image(tag: string): Promise<[former: string, filled: string]> {
    const [picture] = start_tags(tag);
    const url = await this.picture_of(picture?.attributes.get('id'));
    // If a tag has two `src` attributes, the first one counts.
    return [tag, url ? `<img src="${url.replaceAll('"', '%22')}"${tag.slice('<img'.length)}` : tag];
  }

  async render_images(html: string): Promise<string> {
    const page = await this.filled_page(html);
    this.setViewTemplate(page);
    return page;
  }
  private async filled_page(html: string): Promise<string> {
    const { tags, html_tree } = findTags(html, 'img');
    for (const tag of tags) {
      const url = await this.picture_of(tag.id);
      if (!url) continue;
      tag.setAttribute('src', url);
      // The host's styles for such images show a grey area until the picture is drawn.
      mark_as_loading(tag, '');
    }
    return html_tree.outerHTML;
  }

  /** Gives undefined if a picture has no id or can't be read, so that the other pictures still show. */
  private async picture_of(id: string | undefined): Promise<string | undefined> {
    if (!id) return;
    return this.attachment_handler.get_by_id(id, true, true, this.pictures).catch(() => undefined);
  }
}
