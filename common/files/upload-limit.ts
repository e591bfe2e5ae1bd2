/** The largest file that the account's cloud takes. */
export const MOST_UPLOADED_BYTES = 16 * 1024 * 1024;
