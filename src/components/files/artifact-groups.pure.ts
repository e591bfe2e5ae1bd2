import { referenceMediaKind } from '@/common/files/file-reference.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { isSite, toDeliverable } from './deliverables.pure';

/** How what a turn made is told apart under its message: pictures to look at, links to follow, files to open. */

function isImageArtifact({ kind, mime_type, local_path, cloud_url }: ConversationArtifact): boolean {
  if (kind === 'image' || kind === 'screenshot' || mime_type?.startsWith('image/')) return true;
  const named = kind === 'file' || kind === 'other';
  return named && referenceMediaKind(local_path || cloud_url || '') === 'image';
}

/** Where the owner sees to what keeps an agent from going on; such a row has no address of its own. */
export const isBillingArtifact = ({ ref_type }: ConversationArtifact) => ref_type === 'billing';

const isLinkArtifact = (artifact: ConversationArtifact) =>
  isBillingArtifact(artifact) || isSite(toDeliverable(artifact));

/** Results that the work log tells already, such as what a turn changed, and rows that lead nowhere. */
const hasPlace = (artifact: ConversationArtifact) => toDeliverable(artifact).href !== null;

/**
 * In the order in which they were made, so that none jumps while more arrive. A file that was changed and then handed
 * over is one file: its newest record stands for it.
 */
export function orderedArtifacts<A extends ConversationArtifact>(
  artifacts: readonly A[] | null | undefined,
): A[] {
  const when = ({ created_at }: A) => created_at ?? '';
  const rows = [...(artifacts ?? [])].sort((a, b) => when(a).localeCompare(when(b)));
  return [...new Map(rows.map((row) => [row.local_path || row.id, row])).values()];
}

export function groupArtifacts<A extends ConversationArtifact>(
  artifacts: readonly A[] | null | undefined,
): { images: A[]; links: A[]; files: A[] } {
  const groups = { images: [] as A[], links: [] as A[], files: [] as A[] };
  for (const artifact of orderedArtifacts(artifacts)) {
    // How a page looked when it was checked stands with what the check found.
    if (artifact.ref_type === 'page_check') continue;
    if (isImageArtifact(artifact)) groups.images.push(artifact);
    else if (isLinkArtifact(artifact)) groups.links.push(artifact);
    else if (hasPlace(artifact)) groups.files.push(artifact);
  }
  return groups;
}

export const artifactHeadline = (artifact: ConversationArtifact) => toDeliverable(artifact).title;

/** Where it is, short enough for a line: the path, or the address without its protocol. */
export function artifactSubtitle(artifact: ConversationArtifact): string {
  const { href, local } = toDeliverable(artifact);
  if (!href) return '';
  return local ? href : href.replace(/^https?:\/\//i, '').replace(/\/$/, '');
}
