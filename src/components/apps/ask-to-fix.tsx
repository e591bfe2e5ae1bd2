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
      onClick={() => onAsk(`${problem} Find out why and fix it.\n\n${said}`.trim())}
    >
      <MessageCircle aria-hidden="true" />
      Ask Brimlet to fix it
    </Button>
  );
}
