'use client';

import { File } from 'lucide-react';
import type { ComponentType } from 'react';
import type { FilePreviewType } from '@/common/files/preview-kind.pure';
import { EmptyState, Spinner } from '@/src/components/kit';
import { activeFile, type CollabOpenFile, useCollabStore } from './collab-store';
import { AudioFileViewer, ImageFileViewer, VideoFileViewer } from './viewers/media-viewers';
import { CsvPreview, SpreadsheetViewer } from './viewers/table-viewers';
import { CodeViewer, GenericFilePreview, MarkdownViewer } from './viewers/text-viewers';

/**
 * As a Record over FilePreviewType, this table fails type checking as soon as a kind is added
 * without a viewer for it.
 */
const VIEWERS: Record<FilePreviewType, ComponentType<{ file: CollabOpenFile }>> = {
  image: ImageFileViewer,
  video: VideoFileViewer,
  audio: AudioFileViewer,
  csv: CsvPreview,
  spreadsheet: SpreadsheetViewer,
  markdown: MarkdownViewer,
  code: CodeViewer,
  generic: GenericFilePreview,
};

/** The file in front, as suits it. */
export function CollabFileViewer() {
  const file = useCollabStore(activeFile);
  const rootPath = useCollabStore((store) => store.rootPath);
  if (!file) {
    return (
      <EmptyState icon={<File />} title="Select a file to view">
        {rootPath ? 'Choose a file from the sidebar' : null}
      </EmptyState>
    );
  }
  // Asked before isUnreadable and the kind, so no viewer is mounted until loading is over.
  if (file.isLoading) {
    return (
      <div className="grid h-full place-items-center">
        <Spinner />
      </div>
    );
  }
  // What couldn't be read is told in its place, whatever it was to be.
  const Viewer = file.isUnreadable ? CodeViewer : VIEWERS[file.fileType];
  // The key is the file's id, so going to another file of the same kind mounts a new viewer.
  // Without it React would keep the old one, with state that belongs to the file before.
  return <Viewer key={file.id} file={file} />;
}
