'use client';

import {
  BookOpen,
  Bot,
  Brain,
  Calendar,
  CalendarClock,
  Clock,
  CreditCard,
  Database,
  File,
  Lightbulb,
  ListChecks,
  type LucideIcon,
  Mail,
  MessageSquare,
  Package,
  Plug,
  Search,
  Undo2,
  User,
  Users,
  Wrench,
} from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { AgentApproval, AgentShapeAnswer } from '@/common/apps/agent-shape';
import { to } from '@/common/daemon/routes';
import {
  agentHeadline,
  agentSummary,
  agentTone,
  approvalLabel,
  briefingLabel,
  connectionAuthLabel,
  connectionKindLabel,
  cronLabel,
  memoryBackendLabel,
  modelLabel,
  type ToolIcon,
  toolIconKey,
  toolLabel,
} from '@/src/components/agents/agent-shape-labels.pure';
import { Chip, ErrorNote, InlineStatus, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { AgentTestRun } from './agent-test-run';
import {
  AddToggle,
  type Ask,
  AskToBuildInput,
  CapabilitySection,
  DynamicCapabilitiesCard,
  InfoNote,
} from './capability-pieces';
import { LOOKS_AGAIN } from './written-files';

/**
 * Typed as a record over `ToolIcon`, so adding a key to that union stops the build until an icon
 * is chosen here. The lookup with `toolIconKey(name)` therefore needs no fallback; tools without a
 * special sign use the `generic` wrench.
 */
const TOOL_ICONS: Readonly<Record<ToolIcon, LucideIcon>> = {
  mail: Mail,
  undo: Undo2,
  calendar: Calendar,
  clock: Clock,
  package: Package,
  card: CreditCard,
  user: User,
  message: MessageSquare,
  database: Database,
  file: File,
  search: Search,
  generic: Wrench,
};

/**
 * The one row shape that every section boils its part of the answer down to, so that a single list
 * can draw them all. `name` is also the React key of the row and has to be unique within its
 * section.
 */
interface Item {
  name: string;
  /**
   * Only tools set this; rows of the other sections come without a sign.
   */
  icon?: LucideIcon;
  /**
   * Null, absent and empty are treated alike: the second line is left out.
   */
  about?: string | null;
  mark?: string;
}

/**
 * A section is plain data plus one function that picks its rows from the whole answer. A new kind
 * of capability needs an entry in `SECTIONS` and no new markup.
 */
interface Section {
  icon: LucideIcon;
  title: string;
  hint: string;
  empty: string;
  /** What the link says that asks for another one, and how the request begins. */
  add: string;
  /**
   * Shown as the placeholder of the input, never sent.
   */
  example: string;
  items: (shape: AgentShapeAnswer) => Item[];
}

/** Only what is out of the ordinary. */
const markOf = (approval: AgentApproval | null) =>
  approval && approval !== 'never' ? approvalLabel(approval) : undefined;

/**
 * The order here is the order on the page, filling the two-column grid row by row on wide screens.
 * Titles serve as React keys and must differ from each other.
 */
const SECTIONS: readonly Section[] = [
  {
    icon: Wrench,
    title: 'Tools',
    hint: 'What it looks up and does',
    empty: 'It can talk, and do nothing else yet.',
    add: 'Add a tool',
    example: 'e.g. look up an order by its number',
    // The raw name chooses the icon, while the row shows the label made from it. An approval of
    // null or 'never' gives no mark, so a chip appears only for the other settings.
    items: ({ tools }) =>
      tools.map(({ name, description, approval }) => ({
        name: toolLabel(name),
        icon: TOOL_ICONS[toolIconKey(name)],
        about: description,
        mark: markOf(approval),
      })),
  },
  {
    icon: Plug,
    title: 'Connections',
    hint: 'Services that it works with',
    empty: 'It works with no other service.',
    add: 'Add a connection',
    example: 'e.g. read the stock from our warehouse service',
    // Without a description the row says what kind of connection it is and how it signs in, joined
    // by a dot. Only null or undefined leads there: an empty description is kept, and the row then
    // has no second line.
    items: ({ connections }) =>
      connections.map(({ name, description, approval, kind, auth }) => ({
        name,
        about: description ?? `${connectionKindLabel(kind)} · ${connectionAuthLabel(auth)}`,
        mark: markOf(approval),
      })),
  },
  {
    icon: BookOpen,
    title: 'Skills',
    hint: 'Guides that it reads when one fits',
    empty: 'It has no guides.',
    add: 'Add a skill',
    example: 'e.g. how a return goes',
    items: ({ skillDetails }) => skillDetails.map(({ name, description }) => ({ name, about: description })),
  },
  {
    icon: Users,
    title: 'Subagents',
    hint: 'Specialists that it hands work to',
    empty: 'It does everything by itself.',
    add: 'Add a subagent',
    example: 'e.g. somebody who checks invoices',
    items: ({ subagents }) => subagents.map(({ id, description }) => ({ name: id, about: description })),
  },
  {
    icon: CalendarClock,
    title: 'Schedules',
    hint: 'Work that it does without being asked',
    empty: 'It waits until somebody writes.',
    add: 'Add a schedule',
    example: 'e.g. remind of unpaid invoices every morning',
    // A schedule has no description to show, so its cron expression is put into words by
    // `cronLabel` and takes that place.
    items: ({ schedules }) => schedules.map(({ id, cron }) => ({ name: id, about: cronLabel(cron) })),
  },
  {
    icon: Brain,
    title: 'Memory',
    hint: 'What it keeps from one talk to the next',
    empty: 'It begins every talk anew.',
    add: 'Add a memory',
    example: 'e.g. what a customer likes',
    // The backend stands in for a description that is null or undefined, so that such a row still
    // says something about the memory.
    items: ({ memory }) =>
      memory.map(({ id, description, backend }) => ({
        name: id,
        about: description ?? memoryBackendLabel(backend),
      })),
  },
];

/**
 * Kept out of `SECTIONS` because it is drawn on its own below the grid, with the test run as its
 * child.
 */
const TESTS: Section = {
  icon: ListChecks,
  title: 'Tests',
  hint: 'Questions that show whether it still answers well',
  empty: 'Nothing tells yet whether a change has made it worse.',
  add: 'Add a test',
  example: 'e.g. it says when an order arrives',
  items: ({ evals }) => evals.map(({ id, description }) => ({ name: id, about: description })),
};

/**
 * Translates the tone of an agent into the status names that `InlineStatus` knows: 'attention'
 * becomes 'waiting' and 'passed' becomes 'success'. It is indexed with the result of `agentTone`,
 * so each tone needs a key here. `as const` keeps the values literal instead of widening them to
 * string.
 */
const STATUS = { idle: 'idle', failed: 'failed', attention: 'waiting', passed: 'success' } as const;

/** What an agent app can do, read from its code, and the way to ask for more. */
export function AgentCapabilitiesPanel({ appId, onAsk }: { appId: string; onAsk?: Ask }) {
  // The one read behind the whole panel: headline, notes, sections and tests are all derived from
  // this answer, so they can't disagree with each other.
  const { data, error, loading, reload } = useQuarnFetch(
    to('/apps/:appId/agent-shape', { appId }),
    LOOKS_AGAIN,
  );
  // These two early returns leave `data` defined for everything below. Loading is checked first,
  // since missing data would otherwise show as an error during the first read.
  if (loading) return <Spinner label="Reading what it can do…" />;
  // Tests for missing data and not for an error, so an error that arrives while an answer is still
  // held doesn't replace the panel.
  if (!data)
    return <ErrorNote reason={error?.message || 'What it can do couldn’t be read.'} onRetry={reload} />;
  const { notes, scaffolded, dynamicCapabilityCount } = data;
  // The first entry of the summary becomes the label beside the status, and the others begin the
  // line below it. With three entries a, b and c, the label is a and the line reads "b · c",
  // followed by the briefing and the model.
  const [state, ...facts] = agentSummary(data);
  return (
    <div className="max-w-5xl space-y-5">
      {scaffolded ? (
        <InfoNote
          icon={<Bot aria-hidden="true" />}
          title="What it is for"
          body={
            <>
              <p className="mb-1.5">{agentHeadline(data)}</p>
              <InlineStatus status={STATUS[agentTone(data)]} label={state} />
              <p className="mt-0.5">
                {[...facts, briefingLabel(data.instructionWords), `Runs on ${modelLabel(data)}`].join(' · ')}
              </p>
            </>
          }
        />
      ) : null}
      {notes.length > 0 ? (
        <InfoNote
          icon={<Lightbulb aria-hidden="true" />}
          title={scaffolded ? 'What would make it better' : 'Not set up yet'}
          body={notes.map((note) => <p key={note}>{note}</p>)}
        />
      ) : null}
      {scaffolded ? (
        <>
          <div className="grid gap-x-8 gap-y-5 lg:grid-cols-2">
            {SECTIONS.map((section) => (
              <Capabilities key={section.title} section={section} onAsk={onAsk} items={section.items(data)} />
            ))}
          </div>
          <Capabilities section={TESTS} items={TESTS.items(data)} onAsk={onAsk}>
            {data.evals.length > 0 ? <AgentTestRun appId={appId} /> : null}
          </Capabilities>
          <DynamicCapabilitiesCard count={dynamicCapabilityCount} onAsk={onAsk} />
        </>
      ) : (
        <AskToBuildInput
          placeholder="What should it do? e.g. answer questions about orders"
          onAsk={onAsk && ((text) => onAsk(`Set this agent up. What it should do: ${text}`))}
        />
      )}
    </div>
  );
}

/**
 * Draws one section for both the grid and the tests. What the user types is wrapped into a whole
 * request: "look up an order" under Tools is sent as "Add a tool to this agent: look up an order".
 */
function Capabilities({
  section: { icon: Icon, title, hint, empty, add, example },
  items,
  onAsk,
  children,
}: {
  section: Section;
  items: readonly Item[];
  /**
   * Without it the section is read-only: the toggle and its input aren't drawn at all.
   */
  onAsk?: Ask;
  /**
   * Stands between the list and the toggle. It is drawn whether or not there are items, so the
   * caller decides when it makes sense, as the tests do by checking that there are any.
   */
  children?: ReactNode;
}) {
  // Each section has its own state, so several inputs can be open at once. The stable title key
  // keeps it when the answer is read again.
  const [adding, setAdding] = useState(false);
  return (
    <CapabilitySection
      icon={<Icon aria-hidden="true" />}
      title={title}
      hint={hint}
      empty={empty}
      hasItems={items.length > 0}
    >
      {items.length > 0 ? (
        <ul className="divide-y rounded-lg border bg-surface">
          {items.map(({ name, icon: Sign, about, mark }) => (
            <li key={name} className="px-3 py-2 text-sm">
              <p className="flex items-center gap-2">
                {Sign ? <Sign aria-hidden="true" className="size-4 shrink-0 text-faint" /> : null}
                <span className="truncate font-medium">{name}</span>
                {mark ? <Chip>{mark}</Chip> : null}
              </p>
              {about ? <p className="text-muted-foreground">{about}</p> : null}
            </li>
          ))}
        </ul>
      ) : null}
      {children}
      {onAsk ? (
        <AddToggle open={adding} onToggle={() => setAdding(!adding)} label={add}>
          <AskToBuildInput placeholder={example} onAsk={(text) => onAsk(`${add} to this agent: ${text}`)} />
        </AddToggle>
      ) : null}
    </CapabilitySection>
  );
}
