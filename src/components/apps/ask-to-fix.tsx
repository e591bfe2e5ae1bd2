import { MessageCircle } from 'lucide-react';
import { Button } from '@/src/components/kit';

/** Hands what is wrong with an app to the agent that works on it. */
export function AskToFix({
  problem,
  said = '',
  onAsk,
}: {
  /** As a sentence. */
  problem: string;
  /** What was printed about it. */
  said?: string;
  onAsk: (text: string) => void;
}) {
  return (
    <Button
      size="sm"
      variant="outline"
      onClick={() => onAsk(`${problem} Find out why and fix it.${said && `\n\n${asPrinted(said)}`}`)}
    >
      <MessageCircle aria-hidden="true" />
      Ask Brimlet to fix it
    </Button>
  );
}

/** A message is read as markdown, by which a log would have quotes and headings. */
function asPrinted(text: string): string {
  const marks = text.match(/`{3,}/g) ?? [];
  const fence = '`'.repeat(Math.max(2, ...marks.map(({ length }) => length)) + 1);
  return [fence, text, fence].join('\n');
}
