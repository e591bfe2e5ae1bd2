'use client';

import { CircleHelp } from 'lucide-react';
import dynamic from 'next/dynamic';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { parseJson } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { fileAddressOf } from '@/common/files/path-text.pure';
import { ConversationArtifact } from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import { buildPreviewArtifact } from '@/src/components/files/preview-builders';
import { readPreviewText } from '@/src/components/files/preview-content';
import { Card, Chip, EmptyState, ErrorNote, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import {
  isProposalCanvas,
  isProposalFlow,
  isProposalScreenDoc,
  mockupOf,
  type Proposal,
  type ProposalCanvas,
  type ProposalScreen,
  type ProposalScreenDoc,
  proposalOf,
} from './proposal.pure';
import type { Mockup } from './proposal-picture';
import { ProposalWhiteboard } from './proposal-whiteboard';

/**
 * Loaded only when there is a flow to show, and only in the browser.
 */
const ProposalFlowGraph = dynamic(() => import('./proposal-flow'), {
  ssr: false,
  loading: () => <Spinner className="grid h-40 place-items-center" />,
});

/** The files that a conversation proposed, for whoever has to know whether there are any. */
export function useProposal(conversationId: string | null | undefined) {
  // Without a conversation the address is empty too, and the proposal is worked out from an empty
  // list. The rest of the state, such as `loading` and `error`, is passed on as it comes.
  const { data, ...state } = useQuarnFetch(
    conversationId && to('/conversations/:conversationId/artifacts', { conversationId }),
    { reads: listOf(ConversationArtifact) },
  );
  // Remembered by `data`, so the proposal stays the same object between renders. The effect that
  // builds the mockups depends on it and would otherwise start over each time.
  return { ...state, proposal: useMemo(() => proposalOf(data ?? []), [data]) };
}

/**
 * Looks at the flow, the canvas and the mockups. Entries in `screens` alone don't make a proposal.
 */
export const hasProposal = ({ flow, canvas, mockups }: Proposal) =>
  Boolean(flow || canvas || mockups.length > 0);

/** What the Designer proposes in a conversation: the flow, and the screens with what is to know about them. */
export function ProposalView({ conversationId }: { conversationId: string }) {
  const { proposal, loading, error, reload } = useProposal(conversationId);
  const { flow, canvas, screens } = proposal;
  // Read here rather than in the section that shows it, because the cards below depend on the
  // outcome as well. Being a hook, it also has to come before the early returns.
  const layout = useProposalFile(canvas, isProposalCanvas);
  // Loading and errors only matter while there is nothing to show, so a proposal that is already
  // there stays visible if a later load fails.
  if (!hasProposal(proposal)) {
    if (loading) return <Spinner className="m-6" />;
    if (error)
      return (
        <ErrorNote className="m-6" reason="Couldn't load this conversation's proposal." onRetry={reload} />
      );
    return (
      <div className="grid h-full place-items-center p-8">
        <EmptyState icon={<CircleHelp />} title="Nothing proposed yet">
          When the Designer agent sketches a plan for this conversation — screens and the flow behind them —
          it shows up here before any code is written.
        </EmptyState>
      </div>
    );
  }
  // Once the layout is known to be missing or unreadable, which is null, the cards show the
  // pictures themselves. While it is still being read, which is undefined, they wait, so no
  // picture appears in a card only to move to the board.
  return (
    <div className="flex flex-col gap-6 p-5">
      {flow ? (
        <Section title="Flow">
          <FlowSection row={flow} />
        </Section>
      ) : null}
      {canvas ? (
        <Section title="Screens">
          <CanvasSection canvas={layout} proposal={proposal} />
        </Section>
      ) : null}
      {screens.length > 0 ? (
        <div className="flex flex-wrap items-start gap-4">
          {screens.map((screen) => (
            <ScreenCard key={screen.stem} screen={screen} drawn={layout === null} />
          ))}
        </div>
      ) : null}
    </div>
  );
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="flex flex-col gap-2">
      <h3 className="font-medium text-base">{title}</h3>
      {children}
    </section>
  );
}

/** The content of a proposed file: undefined while it is read, null when it can't be or isn't what it should be. */
function useProposalFile<T>(
  row: ConversationArtifact | null,
  isOne: (value: unknown) => value is T,
): T | null | undefined {
  // The path is kept beside the content, so that what was read for an earlier row is never taken
  // for that of the present one.
  const [read, setRead] = useState<{ path: string; content: T | null }>();
  // The effect also depends on `isOne`, so it has to be a function declared outside the component.
  // One written inline would be new in each render and cause the file to be read over and over.
  const path = row?.local_path;
  // A file recorded again under the same path has a new id, which starts another reading. Until
  // that is done, the former content stays, since the path still matches.
  const version = row?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a file that was recorded again has changed
  useEffect(() => {
    if (!path) return;
    // Set when the row changes or the component goes away. A reading that ends after that is
    // dropped, so a slow old one can't overwrite a newer one.
    let left = false;
    // Content passes only if `isOne` accepts it, so whoever uses this hook can rely on its type.
    const take = (value: unknown) => left || setRead({ path, content: isOne(value) ? value : null });
    // A file without text is parsed as an empty string. Whether reading, parsing or the check
    // fails, the outcome is null.
    readPreviewText({ name: '', url: fileAddressOf(path) }, MOST_READ)
      .then((file) => take(parseJson(file?.text ?? '')))
      .catch(() => take(null));
    return () => {
      left = true;
    };
  }, [path, version, isOne]);
  // No file gives null as well, so where the difference matters, the caller has to look at the
  // row.
  if (!path) return null;
  // Undefined until the present path has been read, also just after a change from another path.
  return read?.path === path ? read.content : undefined;
}

const MOST_READ = 2_000_000;

const failed = (words: string) => <p className="text-danger">{words}</p>;

function FlowSection({ row }: { row: ConversationArtifact }) {
  const flow = useProposalFile(row, isProposalFlow);
  // Compared with undefined, because null has an answer of its own: the file was read, or tried,
  // and is no flow.
  if (flow === undefined) return <Spinner className="grid h-40 place-items-center" />;
  return flow ? <ProposalFlowGraph flow={flow} /> : failed("Couldn't read the proposed flow.");
}

function CanvasSection({
  canvas,
  proposal,
}: {
  canvas: ProposalCanvas | null | undefined;
  proposal: Proposal;
}) {
  // Null until each item has been tried. A map without entries is a result, and leads to the note
  // about missing screens.
  const [mockups, setMockups] = useState<ReadonlyMap<string, Mockup> | null>(null);
  useEffect(() => {
    if (!canvas) return;
    let left = false;
    // Answers null if the proposal has no mockup for the item's file, or if no preview could be
    // built from it.
    const build = async ({ id, file }: ProposalCanvas['items'][0]): Promise<Mockup | null> => {
      const found = mockupOf(proposal, file);
      // Failures are caught for each item, because a single rejection would fail Promise.all and
      // leave the spinner turning for good.
      const preview = found && (await buildPreviewArtifact(found).catch(() => null));
      // The address itself tells what it holds: one that begins with data:text/html is a page,
      // anything else is shown as an image.
      return preview
        ? { id, name: preview.name, url: preview.url, isPage: /^data:text\/html/.test(preview.url) }
        : null;
    };
    void Promise.all(canvas.items.map(build)).then((built) => {
      // By the item's id, which is how the layout finds its mockups again. Items that gave null
      // are left out here.
      if (!left) setMockups(new Map(built.flatMap((mockup) => (mockup ? [[mockup.id, mockup]] : []))));
    });
    return () => {
      left = true;
    };
  }, [canvas, proposal]);

  // Null has to be asked for first, since the next line treats any missing canvas as one that is
  // still being read.
  if (canvas === null) return failed("Couldn't read the proposed layout.");
  if (!canvas || !mockups) return <Spinner className="grid h-[560px] place-items-center" />;
  // With five items and three mockups, two are gone. This counts on each item having an id of its
  // own, as two with the same id would share one entry.
  const gone = canvas.items.length - mockups.size;
  return (
    <>
      {gone > 0 ? (
        <p className="text-warning">
          {gone === 1
            ? "One screen in this layout couldn't be found and isn't shown."
            : `${gone} screens in this layout couldn't be found and aren't shown.`}
        </p>
      ) : null}
      <ProposalWhiteboard canvas={canvas} mockups={mockups} />
    </>
  );
}

/**
 * Joins what is known of one screen: its picture, unless the board shows it already, and its
 * document.
 */
function ScreenCard({ screen: { drawing, shot, doc }, drawn }: { screen: ProposalScreen; drawn: boolean }) {
  const document = useProposalFile(doc, isProposalScreenDoc);
  // The drawing goes before the shot if there are both, and the comparison with `drawing` below
  // then tells that it is a page.
  const picture = drawn ? (drawing ?? shot) : null;
  // While the document is still being read, a card without a picture isn't there yet. It appears
  // once there is something in it.
  if (!picture && !document) return null;
  return (
    <Card className="w-[340px] overflow-hidden">
      {picture ? <ScreenPicture row={picture} isPage={picture === drawing} /> : null}
      {document ? <ScreenDocument document={document} /> : null}
    </Card>
  );
}

function ScreenPicture({ row, isPage }: { row: ConversationArtifact; isPage: boolean }) {
  // Undefined while the preview is being built, null when that failed or gave nothing.
  const [url, setUrl] = useState<string | null>();
  useEffect(() => {
    // As with files, a preview that is ready only after the row has changed is dropped.
    let left = false;
    const show = (next: string | null) => left || setUrl(next);
    buildPreviewArtifact(row).then(
      (preview) => show(preview?.url ?? null),
      () => show(null),
    );
    return () => {
      left = true;
    };
  }, [row]);
  if (url === undefined) return <Spinner className="grid h-[420px] place-items-center" />;
  if (url === null) return <p className="p-4 text-danger">Couldn't load this screen.</p>;
  const name = row.title?.trim() || 'Screen';
  // The page is laid out at three times the size and shrunk to a third: in a card 340 pixels wide
  // it has about 1020 to itself, so it looks as on a desktop. With only allow-scripts, its scripts
  // run, but in an origin of their own, apart from the app's.
  return isPage ? (
    <div className="h-[420px] overflow-hidden bg-white">
      <iframe
        src={url}
        title={name}
        sandbox="allow-scripts"
        className="h-[300%] w-[300%] origin-top-left scale-[0.3334] border-0"
      />
    </div>
  ) : (
    // biome-ignore lint/performance/noImgElement: its content is in its address
    <img src={url} alt={name} className="w-full" />
  );
}

function ScreenDocument({ document }: { document: ProposalScreenDoc }) {
  const { title, route, viewport, summary } = document;
  // Lists that the document leaves out become empty ones, and `Block` shows nothing for those.
  const { sections = [], states = [], decisions = [], notes = [] } = document;
  return (
    <div className="flex flex-col gap-3 p-4">
      <div className="flex flex-wrap items-center gap-1.5">
        <h4 className="font-medium text-base">{title}</h4>
        {route ? <Chip>{route}</Chip> : null}
        {viewport ? (
          <Chip>
            {Math.round(viewport.width)}×{Math.round(viewport.height)}
          </Chip>
        ) : null}
      </div>
      {summary ? <p className="text-muted-foreground">{summary}</p> : null}
      <Block title="On this screen" entries={sections}>
        {({ title: name, kind, description, items = [] }) => (
          <>
            <p className="flex items-center gap-1.5">
              {name}
              {kind ? <Chip>{kind}</Chip> : null}
            </p>
            {description ? <p className="text-muted-foreground text-xs">{description}</p> : null}
            {items.length > 0 ? (
              <ul className="mt-1 border-l pl-2 text-muted-foreground text-xs">
                {items.map((item) => (
                  <li key={item}>{item}</li>
                ))}
              </ul>
            ) : null}
          </>
        )}
      </Block>
      <Block title="States" entries={states}>
        {({ title: name, description }) => `• ${name}${description ? ` — ${description}` : ''}`}
      </Block>
      <Block title="Decisions" entries={decisions}>
        {({ title: name, why, instead }) => (
          <>
            <p>{name}</p>
            {why ? <p className="text-muted-foreground text-xs">{why}</p> : null}
            {instead ? <p className="text-faint text-xs">Instead of: {instead}</p> : null}
          </>
        )}
      </Block>
      <Block title="Notes" entries={notes}>
        {(note) => note}
      </Block>
    </div>
  );
}

/**
 * `children` is a function that is called for each entry, so every list gets the same frame while
 * its entries look their own way.
 */
function Block<T>({
  title,
  entries,
  children,
}: {
  title: string;
  entries: readonly T[];
  children: (entry: T) => ReactNode;
}) {
  // Without entries the title is left out too, so no heading stands above nothing.
  if (entries.length === 0) return null;
  return (
    <section aria-label={title}>
      <h5 className="mb-1 text-faint text-xs">{title}</h5>
      <ul className="flex flex-col gap-1.5">
        {entries.map((entry, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a document is read, never changed
          <li key={i}>{children(entry)}</li>
        ))}
      </ul>
    </section>
  );
}
