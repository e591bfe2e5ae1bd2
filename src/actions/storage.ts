/*
 * Creates the `storage` actions through `looks`; the string given must name the intended action.
 */
import { pageActions } from './page-actions';

const { looks } = pageActions('storage');

export const uploadImage = looks('uploadImage');
export const uploadFileMultipart = looks('uploadFileMultipart');
export const uploadFile = looks('uploadFile');
export const readStoredFile = looks('readStoredFile');
