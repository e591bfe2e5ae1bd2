'use client';

import { useCallback, useLayoutEffect, useState } from 'react';
import { localArtifactPath } from '@/common/files/path-text.pure';
import type { TaskAttachment } from '@/common/records/project-task';
import { openExternalUrl } from '@/src/components/common/open-links';
import { filesTab, type PanelFile, type PanelTab, pageTab } from '@/src/components/common/panel-tabs.pure';
import { openArtifact } from '@/src/components/files/artifact-open';
import { useResizablePane } from '@/src/components/kit';

/** In such a window the conversation has the room to itself until the panel is asked for. */
const NARROW = 1000;

/** The panel beside a task's conversation, and what is opened in it from elsewhere. */
export function useTaskPanel(folder: string | null) {
  const pane = useResizablePane('brimlet-task-panel');
  const [isOpen, setOpen] = useState(true);
  useLayoutEffect(() => {
    if (window.innerWidth < NARROW) setOpen(false);
  }, []);
  const [focus, setFocus] = useState<string | null>(null);
  const onFocused = useCallback(() => setFocus(null), []);
  const [request, setRequest] = useState<PanelTab | null>(null);
  const onOpened = useCallback(() => setRequest(null), []);

  const open = (tab: PanelTab) => {
    setOpen(true);
    setRequest(tab);
  };
  return {
    pane,
    isOpen,
    toggle: () => setOpen(!isOpen),
    /** What was asked for while the panel was elsewhere, or closed. */
    wishes: { focus, onFocused, request, onOpened },
    openTab(kind: string) {
      setOpen(true);
      setFocus(kind);
    },
    openPage(address: string, title: string) {
      const path = localArtifactPath(address, folder);
      if (path) open(pageTab(path, title));
    },
    openFiles: (set: string, title: string, files: readonly PanelFile[], first?: string) =>
      open(filesTab(set, title, files, first)),
    /** Agents name files as they lie in the project's folder. */
    openAttachment: ({ type, value }: TaskAttachment) =>
      type === 'url'
        ? openExternalUrl(value)
        : void openArtifact({ href: localArtifactPath(value, folder) ?? value, local: true }),
  };
}
