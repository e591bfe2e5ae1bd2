/** Of a picture beside a page. */
export const MOST_PICTURE_BYTES = 12 * 1024 * 1024;
export const PICTURE_TOO_LARGE = 'That file is too large for a design — 12MB is the limit.';
