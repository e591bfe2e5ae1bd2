/** The largest file that the account's cloud takes. */
export const MOST_UPLOADED_BYTES = 16 * 1024 * 1024;

/** The largest file that a card of the board takes. */
export const MOST_ATTACHED_BYTES = 25 * 1024 * 1024;

/** The largest file that a page writes into a folder of this computer. */
export const MOST_WRITTEN_BYTES = 50 * 1024 * 1024;
