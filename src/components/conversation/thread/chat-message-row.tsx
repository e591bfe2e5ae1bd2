'use client';

import { Bot, MousePointerClick, Pin } from 'lucide-react';
import { memo, type ReactNode, useMemo } from 'react';
import { agentProductName } from '@/common/agents/agent-catalogue';
import { readAgentText } from '@/common/cards/agent-text.pure';
import { parseSystemContext } from '@/common/mentions/context-block.pure';
import { splitMentions } from '@/common/mentions/mention-tokens.pure';
import {
  type PointedAt,
  parsePointedAt,
  selectionDetail,
  selectionLabel,
} from '@/common/mentions/selection-context.pure';
import type { MessageMention } from '@/common/records/mention';
import { roleLabel } from '@/common/tasks/roles.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { initialsFor } from '@/common/text/title-case.pure';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { RoleIcon } from '@/src/components/agents/role-icon';
import { InlineMentionChip } from '@/src/components/composer/mention/mention-chip';
import { SentTags } from '@/src/components/composer/sent-prompt';
import { Chip, cn, Skeleton, StatusPill } from '@/src/components/kit';
import { BrimletMark } from '@/src/components/kit/brand';
import { MessageLinkPreviews } from './link-previews';
import { MessageAttachments } from './message-attachments';
import { MessageText } from './message-text';
import { NextStepChips } from './next-steps';
import { RunnerLine } from './runner-line';
import type { Viewer } from './types';

/**
 * What a row needs to know of a message, whoever wrote it. `note` is looked at first, then
 * `authorKind`; the agent fields are read only by the row of an agent, and the author fields only
 * by that of a person.
 */
export interface ChatMessage {
  id: string;
  content: string;
  createdAt: string;
  /** From Brimlet itself. */
  note?: boolean;
  /**
   * `string & {}` lets in any other string while editors still suggest `user`. Whatever isn't
   * exactly `user`, a missing value included, is drawn as an agent.
   */
  authorKind?: 'user' | (string & {});
  /**
   * A user's message without an author counts as the viewer's own.
   */
  authorId?: string | null;
  authorEmail?: string | null;
  authorAvatarUrl?: string | null;
  /**
   * In a person's message these are matched to places in the text, and the rest become
   * attachments. In an agent's message they are all attachments.
   */
  mentions?: readonly MessageMention[] | null;
  agentRole?: string | null;
  /** In the name of the tool that wrote it, not of a role. */
  signedByTool?: boolean;
  agentType?: string | null;
  /**
   * It goes before the model named in `agentIdentity`, which is only used when this one is empty.
   */
  agentModel?: string | null;
  agentEffort?: string | null;
  /** An agent with a name and a face of its own. */
  agentIdentity?: {
    name: string;
    imageUrl?: string | null;
    role?: string | null;
    handle?: string | null;
    model?: string | null;
  } | null;
}

export interface ChatMessageRowProps {
  message: ChatMessage;
  viewer: Viewer;
  /** Which step of a plan it belongs to. */
  step?: number;
  status?: string;
  /** How the answer came about; it stands under the text. */
  workLog?: ReactNode;
  /**
   * Only agents suggest next steps, so this has no effect on a person's message or a note.
   */
  onNextStep?: (text: string) => unknown;
  /** At the right of the header. */
  actions?: ReactNode;
  onOpenFile?: (mention: MessageMention) => void;
  compactAttachments?: boolean;
  pinned?: boolean;
  children?: ReactNode;
}

/** One message of a talk between people and agents. */
export const ProjectChatMessageRow = memo(function ProjectChatMessageRow(props: ChatMessageRowProps) {
  // `memo` compares props one by one and shallowly. A parent that passes new handlers, `workLog`
  // or `children` each time has every row drawn again, even if the message is the same.
  const { message, children } = props;
  // This comes before the look at `authorKind`, so a note is drawn as one whoever its author is.
  // Step, status, pin and actions are left out of it.
  if (message.note) {
    return (
      <Frame id={message.id} avatar={<BrimletMark size={28} />}>
        <Header name="Brimlet" at={message.createdAt} />
        <div className="text-muted-foreground">
          <MessageText compact content={message.content} />
        </div>
        {children}
      </Frame>
    );
  }
  return message.authorKind === 'user' ? <PersonRow {...props} /> : <AgentRow {...props} />;
});

/**
 * What isn't named here is gathered in `header` and spread onto `Header`, which picks out the
 * fields it knows. `pinned` and `workLog` are also read from there.
 */
function PersonRow({
  message,
  viewer,
  onOpenFile,
  compactAttachments,
  children,
  ...header
}: ChatMessageRowProps) {
  const own = !message.authorId || message.authorId === viewer.id;
  const name = own ? 'You' : message.authorEmail || 'Someone';
  // The viewer's ready-made initials win; failing those, they are worked out from the name. Of
  // other people only the email is known here.
  const initials = own ? viewer.initials || initialsFor(viewer.name) : initialsFor(message.authorEmail);
  // The message is peeled in two steps: first the parts that were pointed at, then the system
  // context from what is left. `body` must stand after the spread, or the half-peeled text of the
  // first step would be shown.
  const { body, references, tags } = useMemo(() => {
    const pointed = parsePointedAt(message.content);
    const { tags, userText } = parseSystemContext(pointed.body);
    return { ...pointed, tags, body: userText };
  }, [message.content]);
  // The empty list is made inside the memo. Made outside, it would be a new dependency on each
  // render and the text would be split every time.
  const { segments, trailing } = useMemo(
    () => splitMentions(body, message.mentions ?? []),
    [body, message.mentions],
  );
  // One mention in the text is enough to draw the whole as plain words with chips between them,
  // with line breaks kept by CSS. Without any, the text goes through `MessageText`.
  const hasChips = segments.some(({ kind }) => kind === 'mention');
  return (
    <Frame
      id={message.id}
      pinned={header.pinned}
      // Whoever wrote it knows it.
      silent={own}
      avatar={<Face image={own ? viewer.avatarUrl : message.authorAvatarUrl} initials={initials} />}
    >
      <Header name={name} title={own ? viewer.name : null} at={message.createdAt} {...header} />
      <References references={references} />
      {hasChips ? (
        <p className="max-w-[68ch] whitespace-pre-wrap break-words text-start text-base leading-relaxed">
          {segments.map((segment, index) =>
            segment.kind === 'text' ? (
              segment.text
            ) : (
              <InlineMentionChip
                // biome-ignore lint/suspicious/noArrayIndexKey: a sent text never changes
                key={index}
                mention={segment.mention}
                onOpen={onOpenFile && (() => onOpenFile(segment.mention))}
              />
            ),
          )}
        </p>
      ) : body ? (
        <MessageText byAgent={false} content={body} />
      ) : null}
      <SentTags tags={tags} />
      <MessageLinkPreviews content={body} />
      {header.workLog}
      <MessageAttachments mentions={trailing} compact={compactAttachments} onOpenFile={onOpenFile} />
      {children}
    </Frame>
  );
}

/**
 * `workLog` is taken out of the rest because it belongs below the text, not in the header.
 */
function AgentRow({
  message,
  onNextStep,
  onOpenFile,
  compactAttachments,
  workLog,
  children,
  ...header
}: ChatMessageRowProps) {
  const { agentIdentity: identity, agentRole, agentType, agentModel, agentEffort } = message;
  // The order matters as in `PersonRow`: the pointed-at parts come off first, and `readAgentText`
  // then parts the remaining words from the next steps, which end up as chips at the bottom.
  const { text, references, steps } = useMemo(() => {
    const pointed = parsePointedAt(message.content);
    const { words, nextSteps } = readAgentText(pointed.body);
    return { text: words, references: pointed.references, steps: nextSteps };
  }, [message.content]);
  // Without an `agentType` there is no tool to sign with, so the row falls back to the role. With
  // one, the tool gives the name and the mark, and `RunnerLine` below gets null so as not to name
  // it again. A name in `agentIdentity` still goes before both.
  const tool = message.signedByTool ? agentType : null;
  const role = tool ? agentProductName(tool) : roleLabel(agentRole);
  return (
    <Frame
      id={message.id}
      pinned={header.pinned}
      avatar={
        identity ? (
          <Face square image={identity.imageUrl} initials={initialsFor(identity.name)} />
        ) : (
          <span className="grid size-7 place-items-center rounded-md bg-muted text-muted-foreground">
            {tool ? <AgentMark agent={tool} size={16} /> : <RoleIcon role={agentRole} />}
          </span>
        )
      }
    >
      <Header
        name={identity?.name ?? role}
        mark={identity ? <Bot aria-hidden="true" className="size-3.5 text-faint" /> : null}
        at={message.createdAt}
        {...header}
      />
      <div className="mb-1 flex min-w-0 items-center gap-1 text-faint text-xs empty:hidden">
        {identity ? (
          <span className="truncate">
            {[identity.role, identity.handle && `@${identity.handle}`].filter(Boolean).join(' · ')}
          </span>
        ) : null}
        {identity && (agentModel || identity.model) ? <span aria-hidden="true">·</span> : null}
        <RunnerLine
          agentType={tool ? null : agentType}
          model={agentModel || identity?.model}
          effort={agentEffort}
        />
      </div>
      <References references={references} />
      {text ? <MessageText content={text} /> : null}
      <MessageLinkPreviews content={text} />
      {workLog}
      <MessageAttachments
        mentions={message.mentions ?? []}
        compact={compactAttachments}
        onOpenFile={onOpenFile}
      />
      {children}
      <NextStepChips steps={steps} onNextStep={onNextStep} />
    </Frame>
  );
}

function Frame({
  id,
  avatar,
  pinned = false,
  silent = false,
  children,
}: {
  /**
   * It becomes `msg-` and the id in the page. `scrollToIndex` in the conversation's rows looks for
   * an id that begins so to find the message within its row, so the prefix has to stay the same in
   * both places.
   */
  id: string;
  avatar: ReactNode;
  pinned?: boolean;
  /** It isn't read aloud as it comes. */
  silent?: boolean;
  children: ReactNode;
}) {
  // Without `silent` the attribute is left out rather than set, so the log around the row decides
  // whether it is read aloud. The bar of a pinned message is placed absolutely in the margin and
  // doesn't shift the text.
  return (
    <article
      aria-live={silent ? 'off' : undefined}
      id={`msg-${id}`}
      className={cn(
        'group/message relative flex gap-3 py-3',
        pinned &&
          'before:-left-3 before:absolute before:inset-y-3 before:w-0.5 before:rounded-full before:bg-primary',
      )}
    >
      <div className="size-7 shrink-0 pt-0.5">{avatar}</div>
      <div className="min-w-0 flex-1">{children}</div>
    </article>
  );
}

/**
 * The rows spread more onto it than it takes; whatever isn't named here is dropped. A `step` of 0
 * draws nothing, so steps have to be counted from 1 to be seen.
 */
function Header({
  name,
  title,
  mark,
  at,
  step,
  status,
  actions,
  pinned = false,
}: {
  name: string;
  title?: string | null;
  mark?: ReactNode;
  /**
   * The raw text goes into `dateTime`. If it can't be read as a time, the visible clock is empty
   * and the tooltip is left out.
   */
  at: string;
} & Pick<ChatMessageRowProps, 'step' | 'status' | 'actions' | 'pinned'>) {
  return (
    <header className="flex min-h-5 items-center gap-1.5">
      <span className="truncate font-semibold" title={title ?? undefined}>
        {name}
      </span>
      {mark}
      {step ? <span className="text-faint text-xs tabular-nums">#{step}</span> : null}
      <time dateTime={at} title={dayAndTime(at)} className="shrink-0 text-faint text-xs tabular-nums">
        {timeOfDay(at)}
      </time>
      {pinned ? (
        <StatusPill
          tone="accent"
          label={
            <>
              <Pin aria-hidden="true" className="size-2.5" />
              Pinned
            </>
          }
        />
      ) : null}
      {status ? (
        <span className="shrink-0 font-semibold text-2xs text-warning uppercase tracking-[0.05em]">
          {status}
        </span>
      ) : null}
      {actions ? <span className="ml-auto flex items-center gap-1">{actions}</span> : null}
    </header>
  );
}

/** Hour and minute, as this computer writes them. */
export function timeOfDay(at: string): string {
  const time = readTime(at);
  // `Intl.DateTimeFormat` throws a `RangeError` on NaN, so one unreadable date would otherwise
  // break the drawing of the row.
  return Number.isNaN(time) ? '' : CLOCK.format(time);
}
/**
 * Both formatters are made once, since making one costs far more than using it. `undefined` takes
 * the locale of the runtime. They are set after `timeOfDay` is declared, which is fine as long as
 * nobody calls it while this module is still loading.
 */
const CLOCK = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' });
const DAY = new Intl.DateTimeFormat(undefined, { dateStyle: 'full', timeStyle: 'short' });
const dayAndTime = (at: string) => {
  const time = readTime(at);
  // Undefined leaves the `title` attribute out altogether, where an empty string would set an
  // empty one.
  return Number.isNaN(time) ? undefined : DAY.format(time);
};

/**
 * The picture has an empty `alt` and the initials are hidden from screen readers, because the name
 * stands right beside them in the header.
 */
function Face({
  image,
  initials,
  square = false,
}: {
  image?: string | null;
  initials: string;
  square?: boolean;
}) {
  // Shared by both forms, so the text beside it doesn't move whether there is a picture or not.
  const shape = cn('size-7', square ? 'rounded-md' : 'rounded-full');
  // biome-ignore lint/performance/noImgElement: pictures of people come from anywhere
  if (image) return <img src={image} alt="" className={cn(shape, 'object-cover')} />;
  return (
    <span
      aria-hidden="true"
      className={cn(
        shape,
        'grid place-items-center bg-secondary font-semibold text-2xs text-muted-foreground',
      )}
    >
      {initials}
    </span>
  );
}

/** The parts of a running app that somebody pointed at. */
function References({ references }: { references: readonly PointedAt[] }) {
  // Returning nothing also spares the margins that an empty row of chips would leave above the
  // text.
  if (references.length === 0) return null;
  return (
    <div className="mt-0.5 mb-1.5 flex flex-wrap gap-1.5">
      {references.map((reference, index) => (
        <Chip
          // biome-ignore lint/suspicious/noArrayIndexKey: a sent text never changes
          key={index}
          icon={<MousePointerClick aria-hidden="true" className="text-link" />}
          title={selectionDetail(reference)}
        >
          {selectionLabel(reference)} <span className="text-faint">{selectionDetail(reference)}</span>
        </Chip>
      ))}
    </div>
  );
}

/** Holds the place of the first messages. */
export function ProjectChatSkeleton() {
  // The numbers say how many bars a row has: 2 gives the short and the long one, and 3, in the
  // middle row, adds a third. The whole is hidden from screen readers, as it says nothing.
  return (
    <div aria-hidden="true" className="space-y-7 py-5">
      {[2, 3, 2].map((lines, row) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: three fixed rows
        <div key={row} className="flex gap-3">
          <Skeleton className="size-7 shrink-0 rounded-full" />
          <div className="flex-1 space-y-2 pt-1">
            <Skeleton className="h-3 w-32" />
            <Skeleton className="h-3 w-4/5" />
            {lines > 2 ? <Skeleton className="h-3 w-2/5" /> : null}
          </div>
        </div>
      ))}
    </div>
  );
}
