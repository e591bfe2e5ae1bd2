/*
 * Offers the tool catalogue as a searchable grid of buttons, split by group, with the deck's
 * layout controls above it. The search runs over the catalogue first, then tools without an
 * existing page are dropped, and what is left is sorted into its groups. The button used for each
 * tool is exported, and the cloud and usage views use it for their shortcuts.
 */
import { ArrowUpRight } from 'lucide-react';
import { useState } from 'react';
import type { DeckLayout } from '@/common/channels/shell';
import { DeckLayoutControls } from '@/src/components/command-deck/deck-layout-controls';
import { deckToolCatalogue, findTools, TOOL_GROUPS } from '@/src/components/console/deck-tools.pure';
import { SectionLabel } from '@/src/components/console/rows/marks';
import { Card, SearchField } from '@/src/components/kit';
import { hasPage } from '@/src/constants/pages';
import { ViewHeading } from './view-heading';

/** Every tool of the project and the account, a press away in the main window. */
export function DeckToolsView({
  projectId,
  navigate,
  layout,
  onLayout,
}: {
  projectId: string | null;
  navigate: (href: string) => void;
  layout: DeckLayout;
  /**
   * Receives only the settings that changed, so the owner of the layout has to merge them into the
   * rest.
   */
  onLayout: (choice: Partial<DeckLayout>) => void;
}) {
  // Any text here, even a single space, hides the layout controls and leaves the room to the
  // results.
  const [search, setSearch] = useState('');
  // The page check comes after the search and counts towards the "No tools match" text: a match
  // whose page does not exist is treated as no match.
  const tools = findTools(deckToolCatalogue(projectId), search).filter(({ href }) => hasPage(href));
  return (
    <div className="space-y-4">
      <ViewHeading title="All tools" detail="Project tools, cloud services and settings." />
      {search ? null : <DeckLayoutControls {...layout} onChange={onLayout} />}
      <SearchField
        label="Find a tool"
        placeholder="Find a tool or setting…"
        value={search}
        onChange={setSearch}
      />
      {TOOL_GROUPS.map((group) => {
        // Groups appear in the order of TOOL_GROUPS, and one without matches vanishes together
        // with its heading. A tool whose group is not in that list would not be drawn, though it
        // would still keep the "No tools match" text away.
        const entries = tools.filter((tool) => tool.group === group);
        return entries.length > 0 ? (
          <section key={group} aria-label={group} className="space-y-2">
            <SectionLabel variant="deck">{group}</SectionLabel>
            <div className="grid grid-cols-2 gap-2 @3xl:grid-cols-4">
              {entries.map(({ label, detail, href }) => (
                <DeckToolButton key={href} label={label} detail={detail} onOpen={() => navigate(href)} />
              ))}
            </div>
          </section>
        ) : null;
      })}
      {tools.length === 0 ? (
        <p role="status" className="text-muted-foreground">
          No tools match “{search}”. Try a different name.
        </p>
      ) : null}
    </div>
  );
}

/**
 * The whole card is the press target. Without a detail the second line is left out, so the card is
 * one line high.
 */
export function DeckToolButton({
  label,
  detail,
  onOpen,
}: {
  label: string;
  detail?: string;
  onOpen: () => void;
}) {
  return (
    <Card className="flex items-center gap-2 px-3 py-2" onClick={onOpen}>
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{label}</span>
        {detail ? <span className="block truncate text-muted-foreground text-xs">{detail}</span> : null}
      </span>
      <ArrowUpRight aria-hidden="true" className="size-3.5 shrink-0 text-faint" />
    </Card>
  );
}
