import { cloudRequest } from './core-api';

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

export interface StoredFile {
  url: string;
  [more: string]: unknown;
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

export function uploadImage(upload: Upload): Promise<StoredFile> {
  const body = form('image', upload, ['prefix', 'organization_id', 'uploaded_by_user_id']);
  return cloudRequest('/storage/upload-image', { method: 'POST', body });
}

export function uploadFileMultipart(upload: Upload): Promise<StoredFile> {
  const body = form('file', upload, ['prefix', 'organization_id']);
  return cloudRequest('/storage/upload', { method: 'POST', body });
}

export function uploadFile(upload: Omit<Upload, 'tags'>): Promise<StoredFile> {
  return cloudRequest('/storage/upload-file', { method: 'POST', body: upload });
}

export function createPresignedUpload(request: {
  filename: string;
  content_type: string;
  prefix?: string;
  organization_id?: string;
  expires_in?: number;
}): Promise<Record<string, unknown>> {
  return cloudRequest('/storage/presigned-upload', { method: 'POST', body: request });
}
