import { parser } from 'marked';
import { memo, type ReactNode, useMemo, useState } from 'react';
import { beginning_of, read_markdown, shown_at_once } from '../core/agents/markdown';
import { plain_markup } from '../core/notifications/safe-html';
import { Button } from './kit';

/** The beginning of a long text, and more of it on demand. */
function LongText({ text, children }: { text: string; children(part: string): ReactNode }) {
  const [length, set_length] = useState(shown_at_once);
  const part = beginning_of(text, length);
  return (
    <>
      {children(part)}
      {part.length < text.length ? (
        <Button onClick={() => set_length(length + shown_at_once)}>Show more</Button>
      ) : null}
    </>
  );
}

export function Html({ html }: { html: string }) {
  const safe = useMemo(() => plain_markup(html), [html]);
  return <div className="markup" dangerouslySetInnerHTML={{ __html: safe }} />;
}

/** Markdown of agents. */
export const Markup = memo(({ text }: { text?: string | null }) => (
  <LongText text={text ?? ''}>{part => <Html html={parser(read_markdown(part, true))} />}</LongText>
));

/** What people write shows as they wrote it. */
export const Words = ({ text }: { text?: string | null }) => (
  <LongText text={text ?? ''}>{part => <div className="words">{part}</div>}</LongText>
);
