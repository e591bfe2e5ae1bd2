import type { MessageMention } from '@/common/records/mention';
import type { PanelFile } from '@/src/components/common/panel-tabs.pure';

type RecordsPage = 'boards' | 'business';

/**
 * Where things open that lie outside the conversation. What is left out is not offered: a page without a
 * side panel shows files in a dialog.
 */
export interface Openers {
  /** Switches the task's side panel to a tab: "target", "docs", "memory", "checks", "files" ... */
  onOpenTab?: (tab: string) => void;
  /** Shows a local page in a tab beside the conversation. */
  onOpenPage?: (address: string, title: string) => void;
  /** Shows files of this computer in one tab beside the conversation, to leaf through. */
  onOpenArtifactSet?: (
    setId: string,
    title: string,
    entries: readonly PanelFile[],
    activeId?: string,
  ) => void;
  onOpenApp?: (appId: string, name: string, kind?: string, options?: { focus: boolean }) => void;
  /** A part of the project's view: "design", "cloud", "agent-cloud", "console", "files", "team", "work". */
  onOpenProjectTab?: (kind: string, label: string, options?: { focus: boolean }) => void;
  /** A record that a step left behind, such as a decision ("memory") or a document ("docs"). */
  onOpenEntity?: (type: string, id: string) => void;
  /** Where cards and business records are that an agent made or changed; without it they only show among its steps. */
  onOpenRecords?: (page: RecordsPage) => void;
  /** A file, folder or address that a person attached. */
  onOpenFile?: (mention: MessageMention) => void;
}
