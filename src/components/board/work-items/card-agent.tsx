import { to } from '@/common/daemon/routes';
import { StatusDot } from '@/src/components/kit';
import { useTurn } from '@/src/quarn-client/turns';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** Whether the agent that was handed a card is still at it: the card stands in its column either way. */
export function CardAgent(card: { projectId: string; cardId: string }) {
  const { data: talk } = useQuarnFetch(to('/projects/:projectId/work-items/:cardId/conversation', card));
  const { isActive, activeSubtaskIds } = useTurn(talk && { conversationId: talk.id });
  if (!activeSubtaskIds) return null;
  return (
    <p className="flex items-center gap-1.5 text-muted-foreground text-xs">
      <StatusDot status={isActive ? 'working' : 'waiting'} />
      {isActive ? 'An agent is working on it' : 'Read what its agent says'}
    </p>
  );
}
