/*
 * Builds the text of a page with a toolbar and an editable area, and handles what that page sends
 * back. The foreign HTML enters the script as a string, is parsed in a template, loses its meta
 * elements, has its frames swapped for signs, and then moves into the editable area. Each input
 * event sends the whole text through `say`, with the frames put back. `receive` takes such
 * messages, so it must get the same key that `editor_page` wrote into the page.
 */
import { palette } from '../ui/tokens';
import { new_key, open_message, page_font, page_script } from './html-document';

export interface HtmlEditorProps {
  /** The initial text. Later values of this property are ignored. */
  html: string;
  label: string;
  /** Called after each change with the whole text. */
  onChange(html: string): void;
  /** Called on Escape. The app itself gets no key events while the editor has the focus. */
  onLeave(): void;
  /**
   * Runs while the page is built, once for each command, so a page that is already shown keeps its
   * names.
   */
  translate(text: string): string;
  /**
   * A colour in the form `#rrggbb`, since the page appends two digits of opacity for a pressed
   * button: `#336699` becomes `#33669922`. With `#369` the result would be `#36922`, which CSS
   * drops.
   */
  accent: string;
}

/** Draws the icon of a list: three lines, each after its bullet or number. */
const list_sign = (signs: string[]) =>
  `<svg width="22" height="22" viewBox="0 0 22 22" fill="currentColor" aria-hidden="true">${signs
    .map((sign, row) => `${sign.replace('ROW', String(5 + row * 6))}<path d="M8 ${4 + row * 6}h12v2H8z"/>`)
    .join('')}</svg>`;
/**
 * `list_sign` puts the row's centre in place of ROW: 5, 11 and 17. The lines start at 4, 10 and 16
 * and are 2 high, so they share these centres. Only the first ROW in a sign is replaced.
 */
const dot = '<circle cx="4" cy="ROW" r="1.7"/>';
const digit = (number: number) =>
  `<text x="2" y="ROW" dy="2.4" font-size="7" font-weight="700">${number}</text>`;

/**
 * Each entry has the name that the page gives to `execCommand` and `queryCommandState`, the text
 * to translate, and the button's markup. That markup goes into the page unescaped, so it must stay
 * constant.
 */
const commands = [
  ['bold', 'Bold', '<b>B</b>'],
  ['italic', 'Italic', '<i>I</i>'],
  ['underline', 'Underline', '<u>U</u>'],
  ['insertUnorderedList', 'Bulleted list', list_sign([dot, dot, dot])],
  ['insertOrderedList', 'Numbered list', list_sign([digit(1), digit(2), digit(3)])],
] as const;

/**
 * Makes text fit for element content and double-quoted attributes: `"` becomes `&#34;`. Single
 * quotes stay, so don't use it inside a single-quoted attribute.
 */
const escaped = (text: string) => text.replace(/[&<>"]/g, letter => `&#${letter.charCodeAt(0)};`);

/** Builds a page that edits foreign HTML and reports the changes. Scripts in that HTML can't run. */
export function editor_page({ html, label, translate, accent }: HtmlEditorProps, key: string): string {
  const nonce = new_key();
  // Foreign HTML can't know this random name, so `written` swaps back just the signs that the
  // script made. The `x-` is needed because a tag name can't start with a digit. A sign's number
  // is its place in `frames`: the first push returns 1, so it gets 0. Entries stay there, so a
  // sign that returns by undo still finds its frame.
  const frame_sign = `x-${new_key()}`;
  // Escapes "<", so that the text can't close the `<script>` element around it.
  const start = JSON.stringify(html).replace(/</g, '\\u003c');
  const buttons = commands
    .map(([command, name, sign]) => {
      const text = escaped(translate(name));
      return `<button type="button" data-command="${command}" aria-label="${text}" title="${text}" aria-pressed="false">${sign}</button>`;
    })
    .join('');
  // The toolbar and the empty text area stand before the script, which looks them up as it runs.
  // The foreign HTML joins them later, so its own buttons don't get into `buttons`. Backslashes
  // for the page's script are doubled here, as this template string uses up one of them.
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src * data: blob:; style-src 'unsafe-inline'; script-src 'nonce-${nonce}'; form-action 'none'; base-uri 'none'">
<meta name="viewport" content="width=device-width, initial-scale=1">
<style>
html,body{height:100%;margin:0}
body{display:flex;flex-direction:column;font:16px/1.45 ${page_font};background:${palette.white}}
body>nav{display:flex;gap:4px;padding:4px 8px;border-bottom:1px solid ${palette.gray200}}
body>nav>button{display:inline-flex;align-items:center;justify-content:center;min-width:44px;height:40px;border:0;border-radius:8px;background:none;font:inherit;color:inherit}
body>nav>button[aria-pressed=true]{background:${escaped(accent)}22;color:${escaped(accent)}}
body>nav>button:focus-visible{outline:2px solid ${escaped(accent)}}
body>#text{flex:1;overflow:auto;contain:layout paint;padding:12px 16px;outline:none;overflow-wrap:anywhere}
body>#text img,body>#text table{max-width:100%}
body>#text ${frame_sign}{display:inline-block;width:160px;height:90px;border-radius:8px;background:${palette.gray200}}
</style></head><body>
<nav role="toolbar">${buttons}</nav>
<div id="text" role="textbox" aria-multiline="true" aria-label="${escaped(label)}" contenteditable="true"></div>
<script nonce="${nonce}">(function(){${page_script(key)}
var text=find('text'),buttons=[].slice.call(document.querySelectorAll('button'));
var command=document.execCommand.bind(document),is_on=document.queryCommandState.bind(document);
function mark(){buttons.forEach(function(b){b.setAttribute('aria-pressed',is_on(b.dataset.command))})}
// A style sheet in the text could hide the buttons, so its rules are limited to the text. That changes only the parsed
// rules: the reported HTML keeps them as written.
var known=new WeakSet();
function confine(rules){[].forEach.call(rules,function(r){
if(r.selectorText)r.selectorText=':where(body>#text) :is('+r.selectorText+')';
if(r.cssRules)confine(r.cssRules);
})}
function confine_all(){text.querySelectorAll('style').forEach(function(s){
if(s.sheet&&!known.has(s.sheet)){known.add(s.sheet);confine(s.sheet.cssRules)}
})}
// The script can't see clicks inside nested frames. So an empty sign stands for each frame, and the reported HTML has the
// frame in its place.
var frames=[],make=document.createElement.bind(document);
function replace_frames(place){place.querySelectorAll('iframe').forEach(function(f){
var sign=make('${frame_sign}');sign.contentEditable='false';sign.setAttribute('number',frames.push(f.outerHTML)-1);
f.replaceWith(sign);
})}
function written(){return text.innerHTML.replace(/<${frame_sign}[^>]* number="(\\d+)"[^>]*><\\/${frame_sign}>/g,function(sign,number){
return frames[number]
})}
document.addEventListener('keyup',function(e){if(e.key==='Escape')say({leave:true})});
document.addEventListener('selectionchange',mark);
text.addEventListener('input',function(){replace_frames(text);confine_all();say({html:written()})});
buttons.forEach(function(b){
b.addEventListener('mousedown',function(e){e.preventDefault()});
b.addEventListener('click',function(){text.focus();command(b.dataset.command);mark()});
});
command('defaultParagraphSeparator',false,'p');
var start=document.createElement('template');start.innerHTML=${start};
// A meta element that refreshes the page would replace the editor.
start.content.querySelectorAll('meta').forEach(function(m){m.remove()});
replace_frames(start.content);
text.append(start.content);
confine_all();
// Puts the cursor at the end, unless the user has already entered the text.
var is_entered=false;
text.addEventListener('focus',function(){is_entered=true});
setTimeout(function(){
if(is_entered)return;
text.focus();var s=getSelection();s.selectAllChildren(text);s.collapseToEnd();
},100);
})()</script></body></html>`;
}

/** Passes a message of the editor's page to the callbacks. */
export function receive(data: unknown, key: string, { onChange, onLeave }: HtmlEditorProps) {
  // A message without the key gives an empty object here, so neither callback runs.
  const { html, leave } = open_message(data, key) ?? {};
  // Checks the type, not the value, so that an emptied text is reported too.
  if (typeof html === 'string') onChange(html);
  if (leave) onLeave();
}
