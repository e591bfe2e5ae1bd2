/*
 * Picks the component for a block by its kind and hands it the props it needs. The card and its
 * look go to all of them, while openers, cwd, isShown and the pick handler reach just the kinds
 * that use them. Warnings are drawn like errors, and links and summaries like files.
 */
import type { ReactElement } from 'react';
import type { AgentCard, CardChoice } from '@/common/cards/agent-blocks.pure';
import type { Openers } from '@/src/components/files/openers';
import { FileCard } from './file-card';
import { ChecklistCard, OptionsCard, ScopeCard, StatsCard } from './list-cards';
import { ErrorCard, ResultCard } from './result-cards';
import { SurfaceCard } from './surface-card';

export interface AgentOutputCardProps
  extends Pick<Openers, 'onOpenTab' | 'onOpenPage' | 'onOpenArtifactSet' | 'onOpenApp' | 'onOpenProjectTab'> {
  card: AgentCard;
  /** Where paths that don't begin at the root are looked up. */
  cwd?: string | null;
  /** What is in its file can be seen beside it. */
  isShown?: boolean;
  compact?: boolean;
  className?: string;
  /**
   * Left out, the choices of an options card are still listed, but disabled.
   */
  onPickOption?: (choice: CardChoice) => unknown;
}

/** A block that an agent wrote, as what it means. */
export function AgentOutputCard({
  card,
  cwd,
  isShown,
  compact,
  className,
  onPickOption,
  onOpenApp,
  onOpenProjectTab,
  ...openers
}: AgentOutputCardProps): ReactElement {
  const own = { card, compact, className };
  // There is no default case: under strict null checks the declared ReactElement result makes the
  // compiler object when a kind is added to AgentCard without a case here.
  switch (card.kind) {
    case 'result':
      return <ResultCard {...own} {...openers} cwd={cwd} />;
    case 'error':
    case 'warning':
      return <ErrorCard {...own} />;
    case 'options':
      return <OptionsCard {...own} onPickOption={onPickOption} />;
    case 'stats':
      return <StatsCard {...own} />;
    case 'checklist':
      return <ChecklistCard {...own} />;
    case 'scope':
      return <ScopeCard {...own} />;
    case 'surface':
      return <SurfaceCard {...own} onOpenApp={onOpenApp} onOpenProjectTab={onOpenProjectTab} />;
    case 'file':
    case 'link':
    case 'summary':
      return <FileCard {...own} {...openers} cwd={cwd} isShown={isShown} />;
  }
}
