'use client';

import { useState } from 'react';
import type { DesignPage } from '@/common/design/design-records';
import { InspectorPanel, type InspectorTab } from './inspector-panel';
import type { PageEditing } from './use-page-edits';
import { usePictureTools } from './use-picture-tools';

/** Changes elements of one page after another. While it is closed, it remembers how one likes to do so. */
export function PageInspector({
  open,
  projectId,
  page,
  url,
  edits,
}: {
  open: boolean;
  projectId: string;
  page: DesignPage | undefined;
  /** Where the page is served. */
  url: string | undefined;
  edits: PageEditing;
}) {
  const [tab, setTab] = useState<InspectorTab>('simple');
  const { trees, saving } = edits;
  // Its page may have been deleted elsewhere.
  const selection = edits.selection?.pageId === page?.id ? edits.selection : null;
  const node = selection?.node ?? null;
  const pictures = usePictureTools(projectId, page, selection, url);
  if (!open) return null;
  const layers = page && trees[page.id];
  return (
    <InspectorPanel
      key={page?.id}
      tree={layers?.tree ?? null}
      truncated={layers?.truncated ?? false}
      node={node}
      elementKey={selection?.key ?? ''}
      pictures={pictures}
      tab={tab}
      onTab={setTab}
      disabled={saving}
      onSelect={(id) => page && edits.select(page.id, id)}
      onPatch={(patch) => selection && edits.patch(selection, patch)}
      onPatchLater={(making) => selection && edits.patchLater(selection, making)}
      onTyping={(typing) => edits.setTyping(typing && page ? page.id : null)}
    />
  );
}
