import make_purify, { type DOMPurify } from 'dompurify';

let made: DOMPurify | undefined;

/** DOMPurify needs a `window`, so it is created on first use. */
function purify(): DOMPurify {
  if (made) return made;
  made = make_purify(window);
  // Links in foreign HTML open in a new tab, so that they can neither replace this page nor access it.
  made.addHook('afterSanitizeAttributes', node => {
    if (!/^(a|area)$/i.test(node.tagName)) return;
    node.setAttribute('target', '_blank');
    node.setAttribute('rel', 'noopener noreferrer');
  });
  return made;
}

const tags =
  'a b blockquote br code del div em h1 h2 h3 h4 h5 h6 hr i li ol p pre s span strong sub sup table tbody td th thead tr u ul';

/**
 * Sanitises HTML that goes into the page itself. Only text and its structure stay: nothing that runs, loads something
 * by itself or imitates the page's own controls.
 */
export const plain_markup = (html: string): string =>
  purify().sanitize(html, {
    ALLOWED_TAGS: tags.split(' '),
    ALLOWED_ATTR: ['href', 'title', 'start', 'align'],
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
  });

/** Builds a document for a frame. Styles and inline images stay, but its policy blocks scripts and requests. */
export const frame_page = (html: string): string =>
  `<!doctype html><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; form-action 'none'">
<body style="margin:0;display:flow-root;font:15px sans-serif">${purify().sanitize(html, { USE_PROFILES: { html: true }, FORBID_TAGS: ['form'] })}`;
