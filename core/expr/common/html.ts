import { scan_html } from './html-scanner';

/** The part of a DOM element that the helpers here use. */
export interface HtmlTag {
  readonly id: string;
  getAttribute(name: string): string | null;
  setAttribute(name: string, value: string): void;
}

export interface FoundTags {
  tags: HtmlTag[];
  html_tree: { readonly outerHTML: string };
}

/** Finds the elements of one name in an HTML text. The document is inert: nothing in the text loads or runs. */
export function findTags(html: string, tag: string): FoundTags {
  if (typeof document === 'undefined') return scan_html(html, tag);
  const html_tree = document.implementation.createHTMLDocument('').createElement('html');
  html_tree.innerHTML = html;
  return { tags: Array.from(html_tree.getElementsByTagName(tag)), html_tree };
}

export function mark_as_loading(image: HtmlTag, alternative: string) {
  const classes = (image.getAttribute('class') ?? '').split(/\s+/).filter(Boolean);
  if (!classes.includes('skeleton')) image.setAttribute('class', [...classes, 'skeleton'].join(' '));
  image.setAttribute('alt', alternative);
}

/** Marks all images of a text as loading. */
export function setImgPlaceholders(html: string): string {
  const { tags, html_tree } = findTags(html, 'img');
  for (const image of tags) mark_as_loading(image, '...');
  return html_tree.outerHTML;
}

interface AttachmentGetter {
  /** Gives undefined for a file that can't be loaded. */
  get_by_id(id: string, as_url: true): Promise<string | undefined>;
}

/** Loads the attachments that the images of a text name by id. False for a text without images. */
export async function render_images(html: string, getter: AttachmentGetter): Promise<string | false> {
  if (!html) return false;
  const { tags, html_tree } = findTags(html, 'img');
  if (!tags.length) return false;
  for (const image of tags) {
    const source = await getter.get_by_id(image.id, true);
    if (source) image.setAttribute('src', source);
    mark_as_loading(image, '');
  }
  return html_tree.outerHTML;
}
