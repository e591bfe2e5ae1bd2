import type { MessageMention } from '@/common/mentions/mention-tokens.pure';

export type RecordsPage = 'memory' | 'boards' | 'business';

/** A local file in a set that a viewer beside the conversation can step through. */
interface ArtifactSetEntry {
  id: string;
  title: string;
  path: string;
}

/**
 * Where things open that lie outside the conversation. What is left out is not offered: a page without a
 * side panel shows files in a dialog.
 */
export interface Openers {
  /** Switches the task's side panel to a tab: "target", "docs", "memory", "checks", "files" ... */
  onOpenTab?: (tab: string) => void;
  /** Shows a local page in a tab beside the conversation. */
  onOpenPage?: (address: string, title: string) => void;
  onOpenArtifactSet?: (setId: string, title: string, entries: ArtifactSetEntry[], activeId?: string) => void;
  onOpenApp?: (appId: string, name: string, kind?: string, options?: { focus: boolean }) => void;
  /** A part of the project's view: "design", "cloud", "agent-cloud", "console", "files", "team", "work". */
  onOpenProjectTab?: (kind: string, label: string, options?: { focus: boolean }) => void;
  /** A record that a step left behind, such as a decision ("memory") or a document ("docs"). */
  onOpenEntity?: (type: string, id: string) => void;
  /** Where the records are that an agent made or changed; without it they only show among its steps. */
  onOpenRecords?: (page: RecordsPage) => void;
  /** A file, folder or address that a person attached. */
  onOpenFile?: (mention: MessageMention) => void;
}
