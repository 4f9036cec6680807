import { palette } from '../ui/tokens';

export interface HtmlFrameProps {
  html: string;
  /** Names the content for screen readers. */
  label?: string;
  /** The frame grows with its content unless it has a height of its own. */
  height?: number | string;
  /** Limits within which it grows. */
  min_height?: number;
  max_height?: number;
  /** Extra rules for the page, from the app itself. */
  css?: string;
}

type FrameMessage = { height: number } | { link: string };

/** How letters look on the pages of our own frames. */
export const page_font = `-apple-system,BlinkMacSystemFont,'Segoe UI',Roboto,Helvetica,Arial,sans-serif;color:${palette.gray900}`;

/** Part of a page's script: tells the app something. */
export const say_script =
  "function say(m){var t=JSON.stringify(m);window.ReactNativeWebView?window.ReactNativeWebView.postMessage(t):parent.postMessage(t,'*')}";

/** Names the app's own script in a page; no other runs. */
export const new_nonce = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(16)), byte => byte.toString(16).padStart(2, '0')).join('');

/**
 * The page around a piece of foreign HTML. It reports its height, and the links that a person presses in it. The
 * foreign part runs nothing and leads nowhere by itself.
 */
export function html_document(html: string, css = ''): string {
  const nonce = new_nonce();
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src * data: blob:; media-src * data: blob:; font-src * data:; style-src * 'unsafe-inline'; script-src 'nonce-${nonce}'; form-action 'none'; base-uri 'none'">
<meta name="viewport" content="width=device-width, initial-scale=1">
<style>html{background:transparent}body{margin:0;display:flow-root;font:15px/1.45 ${page_font};overflow-wrap:anywhere}img,table{max-width:100%}body>:first-child{margin-top:0}body>:last-child{margin-bottom:0}${css}</style>
<script nonce="${nonce}">(function(){
var last;
${say_script}
function measure(){var h=document.body?Math.ceil(document.body.getBoundingClientRect().height):0;if(h!==last)say({height:last=h})}
addEventListener('load',function(){measure();if(window.ResizeObserver)new ResizeObserver(measure).observe(document.body)});
addEventListener('click',function(e){var a=e.target.closest&&e.target.closest('a,area');if(!a)return;e.preventDefault();var h=a.href&&a.href.baseVal||a.href;if(h&&e.isTrusted)say({link:String(h)})},true);
})()</script></head><body>${without_meta(html)}</body></html>`;
}

/** Browsers obey a refresh wherever it stands, whatever the page's policy says. */
const without_meta = (html: string) => html.replace(/<meta/gi, '<x-meta');

export function read_message(data: unknown): FrameMessage | undefined {
  if (typeof data !== 'string') return;
  try {
    const message = JSON.parse(data);
    if (typeof message?.link === 'string') return { link: message.link };
    if (Number.isFinite(message?.height)) return { height: Math.min(Math.max(0, message.height), 50_000) };
  } catch {
    // Not from the page's own script.
  }
}

/** How high a frame stands whose page has told its height. */
export const frame_height = (
  content: number,
  { height, min_height = 0, max_height = Infinity }: HtmlFrameProps,
) => height ?? Math.min(Math.max(content, min_height), max_height);
