/*
 * Ties each design and video workspace request, keyed by method and path, to a line built up in a
 * chain. `shows`, `changes` or `looks` begins it and sets the kinds of things it touches; `takes`,
 * `asks`, `gives` and `relays` then return new lines with narrower types. Only the kinds, the
 * names of ids and the masking flag exist at run time, so nothing here checks a body or an answer.
 * The table is spread into `DAEMON_LINES` with the others, where the later of two equal keys wins.
 */
import type { CanvasAnnotations } from '@/common/design/annotations.pure';
import type {
  BoardPlace,
  BoardRead,
  DesignFiles,
  DesignKind,
  DesignOptionShots,
  DesignOptionsAnswer,
  DesignSyncResult,
  EditReport,
  FigImportResult,
  PageCreated,
  PageDeleted,
  PageRenamed,
  PagesWritten,
  PublishResult,
  SavedAsset,
  ShotsTaken,
} from '@/common/design/design-records';
import type { DesignEdit } from '@/common/design/frame-messages';
import type { PageOutline } from '@/common/design/page-outline.pure';
import type { BrandFiles } from '@/common/records/brand-file';
import type { SharedCanvas } from '@/common/records/shared-canvas';
import type { VideoFolder, VideoPreviewStart, VideoWorkspace } from '@/common/records/video-workspace';
import { changes, looks, shows } from './line';

/**
 * Intersected into most bodies here. As `projectId` is required, `Takes` makes the whole body
 * required too. In a query the compiler doesn't ask for it, since `QueryOf` makes each name
 * optional.
 */
interface OfProject {
  projectId: string;
}

/**
 * An entry of `pages` in `PUT /design-pages`: its place on the board together with the page it
 * stands for, all four fields required.
 */
interface PlacedPage extends BoardPlace {
  id: string;
  title: string;
  file: string;
  kind: DesignKind;
}

/**
 * The kind decides what is read again: `PUT /apps/:appId/design-options/choice` changes
 * 'app-files', so the answers of `GET /design-files` and `GET /apps/:appId/design-options` are
 * read anew, while those that show 'design' stay. A dotted name reaches through lists:
 * 'files.edits.nodeId' stands for `nodeId` in each edit of each file. Publishing and setting a
 * creative workspace are `unmasked`, so what looks like a credential in their bodies goes out as
 * it was sent.
 */
export const designLines = {
  // design_files
  'GET /design-files': shows('app-files').asks<'projectId' | 'project'>().gives<DesignFiles>(),

  // design_import
  'POST /projects/:projectId/design/import': looks().takes<{ filePath: string }>().gives<FigImportResult>(),

  // design_options
  'GET /apps/:appId/design-options': shows('app-files').gives<DesignOptionsAnswer>(),
  'POST /apps/:appId/design-options/capture': looks().gives<DesignOptionShots>(),
  'PUT /apps/:appId/design-options/choice': changes('app-files')
    .takes<{ id: string }>({ id: null })
    .gives<DesignOptionsAnswer>(),

  // design_pages
  'GET /design-pages': shows('design').asks<'projectId'>().gives<BoardRead>(),
  'PUT /design-pages': changes('design').takes<OfProject & { pages: PlacedPage[] }>().gives<PagesWritten>(),
  'PATCH /design-pages': changes('design')
    .takes<OfProject & { id: string; title: string }>({ id: null })
    .gives<PageRenamed>(),
  'DELETE /design-pages': changes('design').asks<'projectId' | 'id'>({ id: null }).gives<PageDeleted>(),
  'PUT /design-pages/canvas': changes('design')
    .takes<OfProject & Partial<CanvasAnnotations>>()
    .gives<CanvasAnnotations>(),
  'POST /design-pages/blank': changes('design')
    .takes<OfProject & { title?: string; appId?: string }>({ appId: 'app' })
    .gives<PageCreated>(),
  'POST /design-pages/asset': changes('design')
    .takes<OfProject & { file: string; name: string; dataBase64: string }>()
    .gives<SavedAsset>(),
  'POST /design-pages/edit': changes('design')
    .takes<OfProject & { files: { file: string; edits: DesignEdit[]; shown?: PageOutline }[] }>({
      'files.edits.nodeId': null,
    })
    .gives<{ reports: EditReport[] }>(),
  'GET /design-pages/publish': shows('design').asks<'projectId'>().relays<SharedCanvas>(),
  'DELETE /design-pages/publish': changes('design').asks<'projectId'>(),
  'POST /design-pages/publish': changes('design').takes<OfProject>().unmasked().gives<PublishResult>(),

  // design_shot
  'POST /design-shot': looks()
    .takes<OfProject & { files: string[]; width?: number; height?: number }>()
    .gives<ShotsTaken>(),

  // design_sync
  'GET /projects/:projectId/design/files': shows('design').relays<BrandFiles>(),
  'POST /projects/:projectId/design/sync': changes('app-files').gives<DesignSyncResult>(),

  // creative
  'GET /creative/workspaces/resolve': looks()
    .asks<'project' | 'mention'>()
    .relays<{ workspace: VideoWorkspace }>(),
  'GET /projects/:projectId/creative/workspaces': shows('videos')
    .asks<'kind'>()
    .relays<{ workspaces: VideoWorkspace[] }>(),
  'GET /projects/:projectId/creative/workspace': shows('videos').asks<'kind'>().gives<VideoFolder>(),
  'PUT /projects/:projectId/creative/workspace': changes('videos')
    .takes<{ kind: string; path: string; name?: string }>()
    .unmasked()
    .gives<VideoFolder & { detail?: string }>(),
  'POST /projects/:projectId/creative/preview': looks()
    .takes<{ kind: string; workspacePath: string }>()
    .gives<VideoPreviewStart>(),
  'POST /projects/:projectId/creative/preview/stop': looks()
    .takes<{ kind: string; workspacePath: string }>()
    .gives<{ stopped: boolean }>(),
};
