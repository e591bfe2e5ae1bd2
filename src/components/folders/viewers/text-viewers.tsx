'use client';

import { useContext, useState } from 'react';
import { fileNameOf, isAbsolutePath, linkedPath } from '@/common/files/path-text.pure';
import { CodeEditor } from '@/src/components/common/code-editor';
import { LinkedFiles, MarkdownView } from '@/src/components/common/markdown-view';
import { isFolderHere, openArtifact } from '@/src/components/files/artifact-open';
import { useOpenCollabFile } from '@/src/components/folders/collab-files';
import { type CollabOpenFile, useCollabStore } from '@/src/components/folders/collab-store';
import { FileToType } from '@/src/components/folders/file-to-type';
import { filePathsIn } from '@/src/components/folders/folder-reads';
import { Button, EmptyState } from '@/src/components/kit';
import { SaveChanges, useFileSaving } from './saving';
import { OpenElsewhere, ViewerBar, type ViewerMode, ViewModeToggle } from './viewer-parts';

/**
 * Shows files that have text, in an editor or as rendered Markdown, and decides whether a file of
 * another kind is text at all. The text lives in the store: the editor gets it from `file.content`
 * and writes each change back by the file's id, so the Markdown preview shows edits that aren't
 * saved yet. Saving runs beside this, with the state of `useFileSaving` spread into `SaveChanges`.
 * `GenericFilePreview` leads either to the code viewer or to an offer to open the file elsewhere.
 */
export function CodeViewer({ file }: { file: CollabOpenFile }) {
  const saving = useFileSaving(file);
  const rootPath = useCollabStore((store) => store.rootPath);
  const updateFileContent = useCollabStore((store) => store.updateFileContent);
  const openFile = useOpenCollabFile();
  const goneTo = useContext(FileToType);
  return (
    <div className="relative flex h-full flex-col">
      <SaveChanges {...saving} file={file} />
      <CodeEditor
        className="flex-1"
        value={file.content}
        filename={fileNameOf(file.relativePath)}
        keptAs={file.id}
        readOnly={file.isUnreadable}
        reveal={goneTo?.path === file.relativePath ? goneTo.place : undefined}
        onChange={(text) => updateFileContent(file.id, text)}
        onOpenFile={(path) => void openFile(path)}
        currentFileRelativePath={file.relativePath}
        allRelativePaths={() => filePathsIn(rootPath ?? '')}
      />
    </div>
  );
}

export function MarkdownViewer({ file }: { file: CollabOpenFile }) {
  // `table` stands for the rendered preview here. Mode and `reveal` are replaced together, so the
  // toggle drops a `reveal` left from before; only the button of an empty file sets one, a new
  // object on each click.
  const [{ mode, reveal }, setView] = useState<{ mode: ViewerMode; reveal?: object }>({ mode: 'table' });
  // Held by the viewer and not by the editor, so that the shortcut and the notes also work in the
  // preview, where no editor is mounted.
  const saving = useFileSaving(file);
  const updateFileContent = useCollabStore((store) => store.updateFileContent);
  const openFile = useOpenCollabFile();
  const openLinked = async (link: string) => {
    // The link is resolved twice, from different starting points: from the absolute path to look
    // at the disk or leave the tree, and from the relative path to open a file within it.
    const path = linkedPath(link, file.absolutePath);
    // An absolute link is decided at once; only for others is it asked whether the path is a
    // folder, which `openFile` isn't meant to get.
    const isElsewhere = isAbsolutePath(link) || (await isFolderHere(path));
    if (isElsewhere) await openArtifact({ href: path, local: true });
    else await openFile(linkedPath(link, file.relativePath));
  };
  return (
    <div className="relative flex h-full flex-col">
      <ViewerBar>
        <ViewModeToggle
          mode={mode}
          onChange={(chosen) => setView({ mode: chosen })}
          tableLabel="Preview"
          rawLabel="Edit"
        />
      </ViewerBar>
      <SaveChanges {...saving} file={file} />
      {mode === 'raw' ? (
        <CodeEditor
          className="flex-1"
          value={file.content}
          filename={fileNameOf(file.relativePath) || 'file.md'}
          keptAs={file.id}
          reveal={reveal}
          onChange={(text) => updateFileContent(file.id, text)}
        />
      ) : (
        <div className="min-h-0 flex-1 overflow-y-auto">
          {file.content.trim() ? (
            <LinkedFiles value={openLinked}>
              <MarkdownView content={file.content} className="mx-auto max-w-[46rem] px-6 py-5" />
            </LinkedFiles>
          ) : (
            <EmptyState
              title="Nothing is written here yet"
              action={
                <Button size="sm" variant="outline" onClick={() => setView({ mode: 'raw', reveal: {} })}>
                  Write
                </Button>
              }
            />
          )}
        </div>
      )}
    </div>
  );
}

/** What has a text is shown as one; of the rest one only gets to the program that knows it. */
export function GenericFilePreview({ file }: { file: CollabOpenFile }) {
  // Content that starts with `data:` is a file that was read as a data URL, not as text. Empty
  // content alone doesn't tell, so it isn't counted as text at first.
  const hasText = file.content !== '' && !file.content.startsWith('data:');
  // A text that was emptied while it was edited is still one, and an agent may write one into an empty file.
  const [isText, setIsText] = useState(hasText);
  // React allows a component to set its own state while rendering, and renders it again before its
  // children. The condition keeps this from looping. The flag never goes back, so a different file
  // needs a component of its own, for instance through a `key`.
  if (hasText && !isText) setIsText(true);
  if (isText) return <CodeViewer file={file} />;
  // The label is the ending from the last dot on: `report.final.docx` gives `.DOCX file`. A name
  // without a dot gets no label.
  const name = fileNameOf(file.relativePath);
  return (
    <OpenElsewhere file={file}>
      {name.includes('.') ? `${name.slice(name.lastIndexOf('.')).toUpperCase()} file` : null}
    </OpenElsewhere>
  );
}
