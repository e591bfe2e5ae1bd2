import { pageActions } from './page-actions';
import type * as server from './server/storage';

export const { uploadImage, uploadFileMultipart, uploadFile, readStoredFile } =
  pageActions<typeof server>('storage');
