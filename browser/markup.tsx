import purify from 'dompurify';
import { parse } from 'marked';
import { memo, useMemo } from 'react';

// A link in a message must neither replace this page nor reach it.
purify.addHook('afterSanitizeAttributes', node => {
  if (node.tagName !== 'A') return;
  node.setAttribute('target', '_blank');
  node.setAttribute('rel', 'noopener noreferrer');
});

/** Markdown from agents and people: what could run, load something by itself or look like this page is left out. */
export const Markup = memo(({ text }: { text?: string | null }) => {
  const html = useMemo(
    () =>
      purify.sanitize(parse(text ?? '', { async: false, breaks: true }), {
        USE_PROFILES: { html: true },
        FORBID_TAGS: ['style', 'form', 'input', 'button', 'textarea', 'select', 'img', 'video', 'audio'],
        FORBID_ATTR: ['style', 'class', 'id', 'name'],
      }),
    [text],
  );
  return <div className="markup" dangerouslySetInnerHTML={{ __html: html }} />;
});
