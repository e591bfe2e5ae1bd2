'use client';

import {
  Database,
  FileCode,
  FileText,
  Film,
  FolderOpen,
  Image,
  type LucideIcon,
  Music,
  Presentation,
  Sheet,
} from 'lucide-react';
import { useEffect, useState } from 'react';
import {
  nativeIconPath,
  type ReferenceType,
  referenceFileName,
  referenceType,
} from '@/common/files/file-reference.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { FolderGlyph, getFileIcon } from './file-icons';

/** The computer's own icons by path; null where it has none. Asked for once per file and page. */
const known = new Map<string, string | null>();
/**
 * Holds the promises, while `known` holds the settled answers: a component can read those during
 * render, without waiting.
 */
const asked = new Map<string, Promise<string | null>>();

function nativeIcon(path: string): Promise<string | null> {
  let request = asked.get(path);
  if (!request) {
    // Without the desktop bridge the answer is null, and a rejected call becomes null too. Such a
    // failure is kept like any other answer, so the path isn't asked for again.
    request = (desktopApi()?.getNativeFileIcon(path) ?? Promise.resolve(null))
      .catch(() => null)
      .then((icon) => {
        known.set(path, icon || null);
        return icon || null;
      });
    // Stored before the answer is there, so that several references to one file, mounted together,
    // share a single request.
    asked.set(path, request);
  }
  return request;
}

const TYPE_ICON: Partial<Record<ReferenceType, LucideIcon>> = {
  Folder: FolderOpen,
  Image,
  Video: Film,
  Audio: Music,
  Spreadsheet: Sheet,
  Presentation,
  Code: FileCode,
  Page: FileCode,
  Data: Database,
};

/** A file that somebody refers to, with the icon it has in the file manager where that can be had. */
export function FileReferenceIcon({
  path,
  title,
  format,
  size = 16,
}: {
  path: string;
  title?: string;
  format?: string;
  size?: number;
}) {
  const local = nativeIconPath(path);
  // Starts from the settled answers, so a file seen before has its own icon in the first render
  // instead of flashing a general one.
  const [icon, setIcon] = useState(() => (local && known.get(local)) || null);

  useEffect(() => {
    // When the path changes, the state still holds the icon of the previous file; this replaces it
    // before the new answer arrives.
    setIcon((local && known.get(local)) || null);
    // `has` and not `get`: a stored null means that there is no icon, which is an answer and needs
    // no second request.
    if (!local || known.has(local) || !desktopApi()) return;
    let gone = false;
    // An answer that comes after unmounting or after a change of path is dropped here, or it could
    // put one file's icon on another. It still lands in `known`.
    void nativeIcon(local).then((found) => gone || setIcon(found));
    return () => {
      gone = true;
    };
  }, [local]);

  if (icon) {
    return (
      // biome-ignore lint/performance/noImgElement: a data address
      <img
        src={icon}
        alt=""
        aria-hidden="true"
        width={size}
        height={size}
        className="shrink-0 object-contain"
      />
    );
  }
  if (format === 'folder') return <FolderGlyph size={size} />;
  const name = referenceFileName(path, title);
  // A name with an ending gets the coloured icon of its family; the reference type only decides
  // for names without one.
  if (/\.[a-z\d]+$/i.test(name)) return getFileIcon(name, false, false, size);
  const Icon = TYPE_ICON[referenceType(path, format, title)] ?? FileText;
  return <Icon aria-hidden="true" size={size} className="shrink-0 text-link" />;
}
