/** How an app's files are read: editors, shells and scripts write them too, and tell nobody. */
export const LOOKS_AGAIN = { refreshMs: 5_000 };
