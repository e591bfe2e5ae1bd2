'use client';

import {
  BookOpenText,
  Bug,
  FileSearch,
  FileText,
  FolderTree,
  HardDrive,
  type LucideIcon,
  PenLine,
} from 'lucide-react';
import { FolderGlyph } from '@/src/components/files/file-icons';
import { useCollabStore } from '@/src/components/folders/collab-store';
import { BrimletMark } from '@/src/components/kit/brand';

/**
 * The label also serves as the React key of its button, so no two entries of one list may share a
 * label. The prompt is handed on word for word.
 */
type Suggestion = [icon: LucideIcon, label: string, prompt: string];

/**
 * Offered while a folder is open. The prompts say "this folder" without naming it, so they make
 * sense only together with `rootPath`; a new one that needs no folder belongs in the other list.
 */
const WITH_FOLDER: readonly Suggestion[] = [
  [BookOpenText, 'Explain this folder', 'Explain what is in this folder and how its parts belong together.'],
  [
    Bug,
    'Look for mistakes',
    'Look through this folder for mistakes and tell me about those that matter most.',
  ],
  [FileText, 'Write a README', 'Write a short README for this folder: what it is for, and how to use it.'],
  [
    FolderTree,
    'Tidy it up',
    'Suggest a clearer order for the files of this folder. Ask me before you move any.',
  ],
];

/**
 * Offered while no folder is open. These speak of the whole computer or of no files at all, and
 * each sets a limit or has the agent ask first, because there is no folder to bound the work.
 */
const WITHOUT_FOLDER: readonly Suggestion[] = [
  [
    HardDrive,
    'See what takes up space',
    'Tell me what takes up the most space on this computer. Delete nothing.',
  ],
  [FileSearch, 'Find a file', 'Help me find a file on this computer. Ask me what I remember of it.'],
  [PenLine, 'Write a letter', 'Write a letter with me. Ask me first whom it is for and what it should say.'],
];

/** What can be asked here, while nothing was. A suggestion goes into the field, to be changed or sent. */
export function CollabEmptyState({
  projectId,
  onSuggest,
}: {
  /**
   * Null puts a hint to choose a project in place of the suggestions. The folder chip doesn't
   * depend on it and shows whenever a folder is open.
   */
  projectId: string | null;
  onSuggest: (prompt: string) => void;
}) {
  // `rootPath` decides three things below: the wording of the description, whether the chip with
  // `rootName` shows, and which list is offered. An empty path counts as no folder.
  const { rootPath, rootName } = useCollabStore();
  return (
    // Above an open terminal there is room for what can be asked, and for little else.
    <div className="flex w-full max-w-lg flex-col items-center px-6 py-8 text-center [@container(height<21rem)]:py-2">
      <BrimletMark
        size={32}
        role="img"
        aria-label="Brimlet Logo"
        className="[@container(height<21rem)]:hidden"
      />
      <h2 className="mt-4 font-semibold text-xl">What would you like Brimlet to work on?</h2>
      <p className="mt-1.5 text-balance text-muted-foreground [@container(height<21rem)]:hidden">
        Describe a task and the AI agent will work on it using your {rootPath ? 'folder files' : 'computer'}.
        You can browse files, preview results, and run commands.
      </p>
      {rootPath ? (
        <span
          title={rootPath}
          className="mt-3 flex max-w-full items-center gap-1.5 rounded-full bg-muted px-2.5 py-1 text-xs"
        >
          <FolderGlyph size={13} />
          <span className="truncate">{rootName}</span>
        </span>
      ) : null}
      {projectId ? (
        <div className="mt-6 flex w-full flex-wrap justify-center gap-2">
          {(rootPath ? WITH_FOLDER : WITHOUT_FOLDER).map(([Icon, label, prompt]) => (
            <button
              key={label}
              type="button"
              onClick={() => onSuggest(prompt)}
              className="bm-focus flex items-center gap-2 rounded-full border bg-raised px-3.5 py-1.5 hover:border-input"
            >
              <Icon aria-hidden="true" className="size-4 shrink-0 text-muted-foreground" />
              {label}
            </button>
          ))}
        </div>
      ) : (
        <p className="mt-5 text-muted-foreground">Select a project from the sidebar to use AI Agent</p>
      )}
    </div>
  );
}
