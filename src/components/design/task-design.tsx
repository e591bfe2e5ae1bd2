'use client';

import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { DesignOptions } from '@/src/components/apps/design-options';
import { SegmentedTabs } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { DesignSurface } from './design-surface';
import { hasProposal, ProposalView, useProposal } from './proposal-view';

const VIEWS = [
  { value: 'board', label: 'Board' },
  { value: 'proposal', label: 'Proposal' },
] as const;

/** How what a task is about looks: variants to choose from, the project's pages, and what was proposed in its conversation. */
export function TaskDesign({
  projectId,
  conversationId,
  appId,
  first,
}: {
  /**
   * Also the key of DesignSurface, so another project starts with a new surface and none of the
   * old one's state.
   */
  projectId: string;
  /**
   * With null there are no tabs, and the board is all that can be seen.
   */
  conversationId: string | null;
  /** An app with a screen. */
  appId?: string;
  /** The file that the board shows at first. */
  first?: string;
}) {
  // Stays at 'proposal' even if the proposal goes away. What is shown depends on isProposed as
  // well, so the board appears meanwhile, and the proposal returns once there is one again.
  const [view, setView] = useState<(typeof VIEWS)[number]['value']>('board');
  const { proposal } = useProposal(conversationId);
  // An address is built only when there is an app. The options appear above the board once the
  // answer says that they are declared.
  const { data: offered } = useQuarnFetch(appId && to('/apps/:appId/design-options', { appId }));
  // Decides both whether the tabs are there and whether their choice counts, so nobody is left on
  // a view without a way back.
  const isProposed = conversationId !== null && hasProposal(proposal);
  return (
    <div className="flex h-full min-h-0 flex-col bg-surface">
      {isProposed ? (
        <div className="shrink-0 border-b p-2">
          <SegmentedTabs label="What to look at" size="sm" value={view} onChange={setView} options={VIEWS} />
        </div>
      ) : null}
      {isProposed && view === 'proposal' ? (
        <div className="min-h-0 flex-1 overflow-y-auto">
          <ProposalView conversationId={conversationId} />
        </div>
      ) : (
        <>
          {appId && offered?.declared ? (
            <div className="max-h-[45%] shrink-0 overflow-y-auto border-b p-4">
              <DesignOptions appId={appId} />
            </div>
          ) : null}
          <div className="min-h-0 flex-1">
            <DesignSurface key={projectId} projectId={projectId} first={first} />
          </div>
        </>
      )}
    </div>
  );
}
