import { pageActions } from './page-actions';
import type * as server from './server/storage';

export type { StoredFile } from './server/storage';

export const { uploadImage, uploadFileMultipart, uploadFile, createPresignedUpload, readStoredFile } =
  pageActions<typeof server>('storage');
