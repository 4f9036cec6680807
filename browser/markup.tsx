import { parser } from 'marked';
import { memo, type ReactNode, useMemo, useState } from 'react';
import { beginning_of, read_markdown, shown_at_once } from '../core/agents/markdown';
import { plain_markup } from '../core/web-kit/safe-html';
import { Button } from './kit';

/** Shows the beginning of a long text, with a button for more. */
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

/** Text of an agent, written in Markdown. */
export const Markup = memo(({ text }: { text?: string | null }) => (
  <LongText text={text ?? ''}>{part => <Html html={parser(read_markdown(part, true))} />}</LongText>
));

/** Text of a user, shown as typed. */
export const Words = ({ text }: { text?: string | null }) => (
  <LongText text={text ?? ''}>{part => <div className="words">{part}</div>}</LongText>
);
