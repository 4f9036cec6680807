import { palette } from '../ui/tokens';

export interface HtmlFrameProps {
  html: string;
  /** The frame's name for screen readers. */
  label?: string;
  /** A fixed height. Without it the frame grows with its content. */
  height?: number | string;
  /** The height of a growing frame until its page has reported its own. */
  first_height?: number;
  /** Limits for a frame that grows with its content. */
  min_height?: number;
  max_height?: number;
  /** Extra CSS for the page. It must come from the app itself. */
  css?: string;
}

type FrameMessage = { height: number } | { link: string };

/** In points: the height of a text of one line, in a page without paddings. */
export const line_height = 22;

/** Font and text colour of all pages in frames. */
export const page_font = `-apple-system,BlinkMacSystemFont,'Segoe UI',Roboto,Helvetica,Arial,sans-serif;color:${palette.gray900}`;

/** Makes a random key. It marks the messages of the app's own script in a page, as foreign HTML can't know it. */
export const new_key = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(16)), byte => byte.toString(16).padStart(2, '0')).join('');

/**
 * The first part of the script in each page. It sends messages to the app, marked with the page's key. It also stops
 * all links from navigating, because another page in the frame could speak to the app in this one's place. Links in
 * `<use>` copies of a drawing lie hidden, so their clicks are cancelled too.
 * It runs before the foreign HTML is parsed, and keeps references to the functions that it needs: an element with the
 * name "body" or "execCommand" would replace the document's member of that name.
 */
export const page_script = (key: string) => `
var app=window.ReactNativeWebView,root=document.documentElement,find=document.getElementById.bind(document);
function say(m){m.key='${key}';var t=JSON.stringify(m);app?app.postMessage(t):parent.postMessage(t,'*')}
// An input named "matches" would hide that method of its form.
function is(a,what){return a instanceof Element&&Element.prototype.matches.call(a,what)}
addEventListener('click',function(e){e.composedPath().forEach(function(a){
if(!is(a,'a,area,use,[*|href]'))return;
e.preventDefault();
if(!is(a,'a,area')||!e.isTrusted)return;
// Scroll to "#" links here: following one would load another page.
var place=a.getAttribute('href')||'';
if(place[0]==='#'){var to=find(place.slice(1));if(to)to.scrollIntoView();return}
var h=a.href&&a.href.baseVal||a.href;if(h)say({link:String(h)});
})},true);`;

/**
 * Builds the page around foreign HTML. The page reports its height, and the links that the user presses. The foreign
 * HTML can't run scripts, and can't navigate by itself.
 */
export function html_document(html: string, css: string | undefined, key: string): string {
  // A new value, not `key`: style sheets in the foreign HTML can read this attribute, but not the script's text.
  const nonce = new_key();
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src * data: blob:; media-src * data: blob:; font-src * data:; style-src * 'unsafe-inline'; script-src 'nonce-${nonce}'; form-action 'none'; base-uri 'none'">
<meta name="viewport" content="width=device-width, initial-scale=1">
<style>html{background:transparent}body{margin:0;display:flow-root;font:15px/1.45 ${page_font};overflow-wrap:anywhere}img,table{max-width:100%}body>:first-child{margin-top:0}body>:last-child{margin-bottom:0}${css ?? ''}</style>
<script nonce="${nonce}">(function(){${page_script(key)}
var last,seen,width,tall,chases=0;
function body(){return root.querySelector('body')}
// Content that is always higher than its frame would make the frame grow forever, so stop after three tries. Content
// that grows by itself, such as a picture that has loaded, does so while the frame keeps its height.
// The browser may lay out the body only after "DOMContentLoaded". Until then it has no box.
function measure(){var box=body().getClientRects()[0],h;if(!box)return;h=Math.ceil(box.height);
if(innerWidth!==width||innerHeight===tall&&h!==seen||h<=innerHeight)chases=0;else if(innerHeight!==tall)chases++;
width=innerWidth;tall=innerHeight;seen=h;
if(h!==last&&(!(h>last)||chases<3))say({height:last=h})}
// "load" waits for each picture, and some never answer.
addEventListener('DOMContentLoaded',function(){measure();addEventListener('resize',measure);
// Pictures that load while the frame grows look like content that grows with it. So try again once all are there.
addEventListener('load',function(){chases=0;measure()});
if(window.ResizeObserver)new ResizeObserver(measure).observe(body())});
})()</script></head><body>${harmless(html)}</body></html>`;
}

/**
 * Disables three kinds of markup. Browsers obey `<meta http-equiv="refresh">` anywhere, whatever the page's policy says.
 * And the page's script can't see clicks inside a nested frame or a shadow root.
 */
const harmless = (html: string) =>
  html.replace(/<(\/?)(meta|iframe)/gi, '<$1x-$2').replace(/shadowroot/gi, 'x-$&');

/** Whether a web view is about to load the page that the app wrote, and not a link. */
export const is_own_page = (url: string) => /^about:/.test(url);

/** Reads a message of the app's own script in a page. Messages without the page's key give nothing. */
export function open_message(data: unknown, key: string): { [name: string]: unknown } | undefined {
  if (typeof data !== 'string') return;
  try {
    const message = JSON.parse(data);
    if (message?.key === key) return message;
  } catch {
    // Not JSON, so not a message of the app's own script.
  }
}

export function read_message(data: unknown, key: string): FrameMessage | undefined {
  const { link, height } = open_message(data, key) ?? {};
  if (typeof link === 'string') return { link };
  if (typeof height === 'number' && Number.isFinite(height))
    return { height: Math.min(Math.max(0, height), 50_000) };
}

/** The height of a frame, given the height that its page has reported. */
export const frame_height = (
  content: number,
  { height, min_height = 0, max_height = Infinity }: HtmlFrameProps,
) => height ?? Math.min(Math.max(content, min_height), max_height);
