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

/** Names the app's own script in a page, and what that script tells: nobody else knows it. */
export const new_key = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(16)), byte => byte.toString(16).padStart(2, '0')).join('');

/**
 * Begins each page's script: it tells the app something under the page's key, and nothing that is pressed leads to
 * another page, which would stand in the app and speak in its place. The links in a drawing's copy ("use") are hidden.
 *
 * It runs before the foreign part is there, and keeps what it needs of the page: an element that is called "body" or
 * "execCommand" takes the place of what the document has under that name, and so in the window.
 */
export const page_script = (key: string) => `
var app=window.ReactNativeWebView,root=document.documentElement,find=document.getElementById.bind(document);
function say(m){m.key='${key}';var t=JSON.stringify(m);app?app.postMessage(t):parent.postMessage(t,'*')}
// A form's own "matches" may be one of its inputs.
function is(a,what){return a instanceof Element&&Element.prototype.matches.call(a,what)}
addEventListener('click',function(e){e.composedPath().forEach(function(a){
if(!is(a,'a,area,use,[*|href]'))return;
e.preventDefault();
if(!is(a,'a,area')||!e.isTrusted)return;
// Also the app's own address followed by a "#" would be another page.
var place=a.getAttribute('href')||'';
if(place[0]==='#'){var to=find(place.slice(1));if(to)to.scrollIntoView();return}
var h=a.href&&a.href.baseVal||a.href;if(h)say({link:String(h)});
})},true);`;

/**
 * The page around a piece of foreign HTML. It reports its height, and the links that a person presses in it. The
 * foreign part runs nothing and leads nowhere by itself.
 */
export function html_document(html: string, css: string | undefined, key: string): string {
  // Style sheets can read the name of a script, but not what is in it.
  const nonce = new_key();
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src * data: blob:; media-src * data: blob:; font-src * data:; style-src * 'unsafe-inline'; script-src 'nonce-${nonce}'; form-action 'none'; base-uri 'none'">
<meta name="viewport" content="width=device-width, initial-scale=1">
<style>html{background:transparent}body{margin:0;display:flow-root;font:15px/1.45 ${page_font};overflow-wrap:anywhere}img,table{max-width:100%}body>:first-child{margin-top:0}body>:last-child{margin-bottom:0}${css ?? ''}</style>
<script nonce="${nonce}">(function(){${page_script(key)}
var last,width,chases=0;
function body(){return root.querySelector('body')}
function height(){return body()?Math.ceil(body().getBoundingClientRect().height):0}
// What is always higher than its frame would make it grow for ever.
addEventListener('resize',function(){if(innerWidth!==width){width=innerWidth;chases=0}else if(height()>last)chases++});
function measure(){var h=height();if(h!==last&&(!(h>last)||chases<3))say({height:last=h})}
addEventListener('load',function(){measure();if(window.ResizeObserver)new ResizeObserver(measure).observe(body())});
})()</script></head><body>${harmless(html)}</body></html>`;
}

/**
 * Browsers obey a refresh wherever it stands, whatever the page's policy says. What lies in a shadow root is hidden
 * from the page's script.
 */
const harmless = (html: string) => html.replace(/<meta/gi, '<x-meta').replace(/shadowroot/gi, 'x-$&');

/** The address under which a phone shows a page that the app wrote. */
export const is_own_page = (url: string) => /^about:/.test(url);

/** What a page's own script has told. */
export function open_message(data: unknown, key: string): { [name: string]: unknown } | undefined {
  if (typeof data !== 'string') return;
  try {
    const message = JSON.parse(data);
    if (message?.key === key) return message;
  } catch {
    // Not from the page's own script.
  }
}

export function read_message(data: unknown, key: string): FrameMessage | undefined {
  const { link, height } = open_message(data, key) ?? {};
  if (typeof link === 'string') return { link };
  if (typeof height === 'number' && Number.isFinite(height))
    return { height: Math.min(Math.max(0, height), 50_000) };
}

/** How high a frame stands whose page has told its height. */
export const frame_height = (
  content: number,
  { height, min_height = 0, max_height = Infinity }: HtmlFrameProps,
) => height ?? Math.min(Math.max(content, min_height), max_height);
