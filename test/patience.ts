/**
 * How long a test waits for something to happen. It goes on as soon as it has happened, so only a test that fails
 * takes this long; a busy computer makes none of them fail.
 */
export const PATIENCE_MS = 90_000;
