'use client';

import type { ComponentType } from 'react';
import {
  type ArtifactPreviewKind,
  getFilePreviewType,
  previewKindOf,
} from '@/common/files/preview-kind.pure';
import { CodePreview } from './code-preview';
import { ImagePreview, MarkdownPreview, PdfPreview, PresentationPreview } from './document-previews';
import { AudioPreview, VideoPreview } from './media-previews';
import { DocumentPreview, HtmlPreview, SpreadsheetPreview } from './office-previews';
import type { PreviewedFile } from './preview-content';
import type { PreviewProps } from './preview-state';

const PREVIEWS: Partial<Record<ArtifactPreviewKind, ComponentType<PreviewProps>>> = {
  image: ImagePreview,
  pdf: PdfPreview,
  markdown: MarkdownPreview,
  spreadsheet: SpreadsheetPreview,
  document: DocumentPreview,
  code: CodePreview,
  html: HtmlPreview,
  video: VideoPreview,
  audio: AudioPreview,
  pptx: PresentationPreview,
};

const isPresentation = ({ name, mime_type }: PreviewedFile) =>
  /\.pptx$/i.test(name) || /presentationml/i.test(mime_type ?? '');

/** What shows a file; nothing for one that only its own program can open. */
export function previewFor(file: PreviewedFile): ComponentType<PreviewProps> | undefined {
  const kind = previewKindOf(file);
  // Old Word files and presentations are no text and no packed folder either.
  if (/\.(?:doc|ppt)$/i.test(file.name)) return undefined;
  // The media types of presentations name a document, too.
  if (kind === 'document' && isPresentation(file)) return PresentationPreview;
  if (kind !== 'generic') return PREVIEWS[kind];
  const named = getFilePreviewType(file.name);
  return { code: CodePreview, csv: SpreadsheetPreview, image: ImagePreview, markdown: MarkdownPreview }[
    named as string
  ];
}

/** A file by what is in it, in the space it is given. One whose name says nothing, such as "days.ics", may be a text. */
export function ArtifactContent(props: PreviewProps) {
  const Preview = previewFor(props.artifact) ?? CodePreview;
  return <Preview {...props} />;
}
