'use client';

import { Check, CircleX, Mic } from 'lucide-react';
import type { ReactNode } from 'react';
import type { VoiceConversation } from '@/common/records/voice-conversation';
import { ageLabel } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { getVoiceConversations } from '@/src/actions/voice';
import { Ago } from '@/src/components/common/ago';
import { cn, ErrorNote, Spinner, StatusDot } from '@/src/components/kit';

const REFRESH_MS = 10_000;
/**
 * Limits what is asked for, before hasContent sorts out the empty ones. If 50 come back and 8 of
 * them are empty, 42 are shown.
 */
const MOST = 50;

/** Each connection begins one, also where nobody says anything. */
const hasContent = ({ status, messages, tasks }: VoiceConversation) =>
  status === 'active' || messages.length > 0 || tasks.length > 0;

/** The conversations of a project, or those about one kind of place, the newest first. */
export function useVoiceConversations(projectId: string, where: { is_collab?: boolean } = {}) {
  // Without a project the key is null, and VoiceHistory then shows its empty text instead of a
  // spinner. The filter is part of the key as text, so a new object with the same content gives
  // the same key, while another filter gives another one.
  return useCloudRead(
    projectId ? `voice/conversations?project=${projectId} ${JSON.stringify(where)}` : null,
    async () => (await getVoiceConversations(projectId, { ...where, limit: MOST })).filter(hasContent),
    { about: { kind: 'voice', of: { projectId } }, refreshMs: REFRESH_MS },
  );
}

/**
 * Only these two have a mark of their own. Any other status falls through to the red cross in
 * VoiceHistoryRow.
 */
const MARKS: Readonly<Record<string, ReactNode>> = {
  active: <StatusDot status="working" size={7} />,
  ended: <Check aria-hidden="true" className="size-3.5 shrink-0 text-success" />,
};

/** A conversation by what the user said first. */
export function VoiceHistoryRow({
  conversation: { status, created_at, messages, tasks },
  isCurrent,
  onSelect,
}: {
  conversation: VoiceConversation;
  isCurrent?: boolean;
  onSelect: () => void;
}) {
  // Undefined when the user said nothing, for example when only the agent spoke. The row then
  // falls back to "Voice Session", as it does for an empty text.
  const first = messages.find(({ role }) => role === 'user')?.content;
  // Carries its own separator, so that no lone dot is left behind the age when there are no tasks.
  const made = tasks.length > 0 ? ` · ${plural(tasks.length, 'task')}` : '';
  return (
    <button
      type="button"
      aria-current={isCurrent || undefined}
      onClick={onSelect}
      className={cn(
        'bm-focus flex w-full items-center gap-2 rounded-sm px-2 py-1.5 text-left hover:bg-accent',
        isCurrent && 'bg-accent',
      )}
    >
      <Mic aria-hidden="true" className="size-4 shrink-0 text-muted-foreground" />
      <span className="min-w-0 flex-1 truncate">{first || 'Voice Session'}</span>
      <span className="shrink-0 text-faint text-xs">
        <Ago at={created_at} as={ageLabel} />
        {made}
      </span>
      {MARKS[status] ?? <CircleX aria-hidden="true" className="size-3.5 shrink-0 text-danger" />}
    </button>
  );
}

export function VoiceHistory({
  projectId,
  currentId,
  onSelect,
}: {
  projectId: string;
  currentId: string | null;
  onSelect: (conversationId: string) => void;
}) {
  const { data, error, reload } = useVoiceConversations(projectId);
  // The order of the three checks matters. An error counts only while nothing has been read, so a
  // list that is there stays. The spinner needs a project, as without one nothing is ever asked
  // for and it would turn forever. What is left without entries is truly empty or has no project.
  if (error && !data) return <ErrorNote reason={error.message} onRetry={reload} />;
  if (!data && projectId) return <Spinner label="Loading..." className="m-2" />;
  if (!data?.length) {
    return <p className="p-2 text-muted-foreground">What you talk about is kept here, to be read later.</p>;
  }
  return data.map((conversation) => (
    <VoiceHistoryRow
      key={conversation.id}
      conversation={conversation}
      isCurrent={conversation.id === currentId}
      onSelect={() => onSelect(conversation.id)}
    />
  ));
}
