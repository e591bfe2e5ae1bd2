import { SentFile } from '@/common/records/stored-object';
import { CloudError } from '@/src/actions/cloud-error';
import { cloudRequest } from './core-api';
import { isOwnCloud, readWebFile } from './web-file';

interface Owner {
  prefix?: string;
  organization_id?: string;
  uploaded_by_user_id?: string;
}

/** A file as a page sends it: its bytes in Base64. */
interface Upload extends Owner {
  file: string;
  file_name?: string;
  file_type?: string;
  tags?: string[];
}

function form(part: string, upload: Upload, fields: (keyof Owner)[]): FormData {
  const data = new FormData();
  // A data address may come whole; its bytes stand after the comma.
  const bytes = Buffer.from(upload.file.replace(/^data:[^,]*,/, ''), 'base64');
  const type = upload.file_type || 'application/octet-stream';
  data.append(part, new Blob([bytes], { type }), upload.file_name || 'upload');
  for (const field of fields) if (upload[field]) data.append(field, upload[field]);
  for (const tag of upload.tags ?? []) data.append('tags', tag);
  return data;
}

/** A slow line takes a second for 50 KB. */
const timeFor = ({ file }: Upload): number => 60_000 + Math.round(file.length / 50);

export function uploadImage(upload: Upload): Promise<SentFile> {
  const body = form('image', upload, ['prefix', 'organization_id', 'uploaded_by_user_id']);
  return cloudRequest('/storage/upload-image', {
    reads: SentFile,
    method: 'POST',
    body,
    timeoutMs: timeFor(upload),
  });
}

export function uploadFileMultipart(upload: Upload): Promise<SentFile> {
  const body = form('file', upload, ['prefix', 'organization_id']);
  return cloudRequest('/storage/upload', {
    reads: SentFile,
    method: 'POST',
    body,
    timeoutMs: timeFor(upload),
  });
}

export function uploadFile(upload: Omit<Upload, 'tags'>): Promise<SentFile> {
  return cloudRequest('/storage/upload-file', {
    reads: SentFile,
    method: 'POST',
    body: upload,
    timeoutMs: timeFor(upload),
  });
}

export function createPresignedUpload(request: {
  filename: string;
  content_type: string;
  prefix?: string;
  organization_id?: string;
  expires_in?: number;
}): Promise<unknown> {
  return cloudRequest('/storage/presigned-upload', { method: 'POST', body: request });
}

/**
 * The beginning of a file that an agent left in the web, in Base64. Nobody asked for it yet when a conversation shows
 * its preview: then only the account's own cloud hears of it, since an address can carry what an agent was made to write
 * into it. Null for a file elsewhere.
 */
export async function readStoredFile(
  url: string,
  most: number,
  { asked }: { asked: boolean },
): Promise<{ base64: string; whole: boolean } | null> {
  if (!asked && !isOwnCloud(url)) return null;
  const answer = await readWebFile(url, Math.min(most, MOST_READ)).catch(() => {
    throw new CloudError('The file can’t be reached. Check the network connection, then try again.');
  });
  if ('status' in answer) {
    const gone = answer.status === 404 || answer.status === 410;
    throw new CloudError(
      gone
        ? 'The file is no longer in the cloud. Ask the agent to make it again.'
        : `The cloud didn’t hand the file over (${answer.status}). Open it in your browser instead.`,
      answer.status,
    );
  }
  return { base64: answer.bytes.toString('base64'), whole: answer.whole };
}

const MOST_READ = 50 * 1024 * 1024;
