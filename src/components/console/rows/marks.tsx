/*
 * Holds the small parts that the rows of this folder are built from: role and agent marks, status
 * dots, section headings, and the frame with its press area. A row puts its icon, its words and
 * its trailing buttons into RowFrame, and gives ROW_BUTTON to the button around the words.
 * Everything here draws from its props alone and keeps no state. Where the variant is read, it
 * changes only the type size.
 */
import { LoaderCircle } from 'lucide-react';
import type { ReactNode } from 'react';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { RoleIcon } from '@/src/components/agents/role-icon';
import type { ConsoleSession } from '@/src/components/console/guidance.pure';
import { cn } from '@/src/components/kit';

/** `notch`: under the pill of the main window. `deck`: the floating window, in larger type. */
export type Variant = 'notch' | 'deck';

/** A teammate's role with the agent that plays it. */
export function RoleAgentMark({
  role,
  agent,
  small = false,
}: {
  role?: string | null;
  /**
   * The agent is a badge over the corner of the role icon; null or an empty string leaves the
   * badge out and the role stands alone.
   */
  agent?: string | null;
  small?: boolean;
}) {
  return (
    <span
      className={cn(
        'relative grid shrink-0 place-items-center rounded-md bg-muted text-muted-foreground',
        small ? 'size-6.5' : 'size-8',
      )}
    >
      <RoleIcon role={role} size={small ? 13 : 16} />
      {agent ? (
        <span className="-right-1 -bottom-1 absolute rounded-[5px] bg-raised p-0.5">
          <AgentMark agent={agent} size={small ? 10 : 12} />
        </span>
      ) : null}
    </span>
  );
}

/**
 * The turning icon is there without a condition, so this belongs to a session that is running. A
 * session with no agent shows just the spinner and the role.
 */
export function SessionMarks({ session }: { session: ConsoleSession; variant?: Variant }) {
  return (
    <span className="flex items-center gap-1.5">
      <LoaderCircle aria-hidden="true" className="size-3.5 animate-spin text-link" />
      <RoleIcon role={session.role} size={14} />
      {session.agent ? <AgentMark agent={session.agent} size={14} /> : null}
    </span>
  );
}

/**
 * The dot and the pill share these tones but draw them differently: 'working' is a spinner in
 * DeckDot and a blue dot in the pill, and 'idle' is a muted dot in the one and a success-coloured
 * dot in the other.
 */
export type DeckTone = 'attention' | 'working' | 'idle';

export function DeckDot({ tone }: { tone: DeckTone; variant?: Variant }) {
  // Working needs another element, not another colour, so it leaves early; the two tones that
  // remain differ only in the class below.
  if (tone === 'working') {
    return <LoaderCircle aria-hidden="true" className="size-3.5 animate-spin text-link" />;
  }
  return (
    <span
      aria-hidden="true"
      className={cn(
        'size-1.5 rounded-full',
        tone === 'attention' ? 'bg-(--bm-warning-dot)' : 'bg-(--bm-text-tertiary)',
      )}
    />
  );
}

export function DeckStatusPill({
  tone,
  loading = false,
  children,
}: {
  tone: DeckTone;
  /**
   * The spinner takes the place of the dot, so the colour of the tone is not seen while this is
   * true.
   */
  loading?: boolean;
  children: ReactNode;
}) {
  // A new DeckTone needs an entry here, or its dot would have no colour.
  const dot = {
    attention: 'bg-(--bm-warning-dot)',
    working: 'bg-(--bm-blue)',
    idle: 'bg-(--bm-success-dot)',
  }[tone];
  return (
    <span className="inline-flex h-6 shrink-0 items-center gap-1.5 whitespace-nowrap rounded-full border bg-surface px-2.5 text-xs">
      {loading ? (
        <LoaderCircle aria-hidden="true" className="size-3 animate-spin" />
      ) : (
        <span aria-hidden="true" className={cn('size-1.5 rounded-full', dot)} />
      )}
      {children}
    </span>
  );
}

export function SectionLabel({ variant = 'notch', children }: { variant?: Variant; children: ReactNode }) {
  return (
    <h3
      className={cn(
        'px-1 font-medium text-faint uppercase tracking-[0.06em]',
        variant === 'deck' ? 'text-xs' : 'text-2xs',
      )}
    >
      {children}
    </h3>
  );
}

/** What a row says, as one press that opens it. The ring has room around the words. */
export const ROW_BUTTON = 'bm-focus -m-1 block w-[calc(100%+--spacing(2))] rounded-sm p-1 text-left';

/** The frame every row of the command center has. */
export function RowFrame({
  variant = 'notch',
  icon,
  trailing,
  children,
}: {
  variant?: Variant;
  icon: ReactNode;
  /**
   * This goes beside the children, not inside them: rows wrap their words in a button, and HTML
   * doesn't allow one button within another.
   */
  trailing?: ReactNode;
  children: ReactNode;
}) {
  // The middle column has min-w-0 because a flex child otherwise refuses to get narrower than its
  // content, and the truncated lines in the rows would push the trailing buttons out.
  return (
    <div
      className={cn(
        'flex items-start gap-3 rounded-md px-2 py-2 hover:bg-accent',
        variant === 'deck' ? 'text-base' : 'text-sm',
      )}
    >
      <span className="grid size-8 shrink-0 place-items-center">{icon}</span>
      <div className="min-w-0 flex-1">{children}</div>
      {trailing ? <div className="flex shrink-0 items-center gap-1">{trailing}</div> : null}
    </div>
  );
}

/** The model and effort a run uses, after its agent. */
export function runnerText(
  agent: string | null | undefined,
  model: string | null | undefined,
  effort: string | null | undefined,
  names: { agent: (id: string) => string; model: (id: string) => string },
): string {
  // The name lookups run only for an id that is there. With no model and the effort 'high', the
  // result is the agent's name, then " · high"; with nothing known it is an empty string, which
  // SessionRow takes as no line at all.
  return [agent && names.agent(agent), model && names.model(model), effort].filter(Boolean).join(' · ');
}
