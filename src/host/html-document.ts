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

export type FrameMessage = { height: number } | { link: string };

/** How letters look on the pages of our own frames. */
export const page_font = `-apple-system,BlinkMacSystemFont,'Segoe UI',Roboto,Helvetica,Arial,sans-serif;color:${palette.gray900}`;

/** Part of a page's script: tells the app something. */
export const say_script =
  "function say(m){var t=JSON.stringify(m);window.ReactNativeWebView?window.ReactNativeWebView.postMessage(t):parent.postMessage(t,'*')}";

/** The page around a piece of foreign HTML. It reports its height, and the links that are pressed in it. */
export function html_document(html: string, css = ''): string {
  return `<!doctype html><html><head><meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<style>html{background:transparent}body{margin:0;display:flow-root;font:15px/1.45 ${page_font};overflow-wrap:anywhere}img,table{max-width:100%}body>:first-child{margin-top:0}body>:last-child{margin-bottom:0}${css}</style>
<script>(function(){
var last;
${say_script}
function measure(){var h=document.body?Math.ceil(document.body.getBoundingClientRect().height):0;if(h!==last)say({height:last=h})}
addEventListener('load',function(){measure();if(window.ResizeObserver)new ResizeObserver(measure).observe(document.body)});
addEventListener('click',function(e){var a=e.target.closest&&e.target.closest('a[href]');if(!a)return;e.preventDefault();say({link:a.href})},true);
})()</script></head><body>${html}</body></html>`;
}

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
