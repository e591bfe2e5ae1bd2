/*
 * Checks which sentence a user gets to read for what a failed start printed, including the cases
 * where one pattern must not win over another.
 */
import { expect, test } from 'vitest';
import { explainPreviewError } from './preview-error.pure';

/**
 * The line break matters: what follows it is the detail that the patterns are tested on, and “It
 * said:” before it is cut off.
 */
const FAILED = 'This app did not start. It said:\n';

test.each([
  [`${FAILED}Module not found: Can't resolve './cart'`, 'The last change stopped the app from building.'],
  [`${FAILED}code: 'ERR_MODULE_NOT_FOUND'`, 'The last change stopped the app from building.'],
  [`${FAILED}npm error EAI_AGAIN registry`, 'Couldn’t reach it — check you’re online, then try again.'],
  [
    `Check your connection, then try again. It said:\nMODULE_NOT_FOUND`,
    'Check your connection, then try again.',
  ],
  // Its own address, and its database that isn't there.
  [`${FAILED}Network: http://10.0.0.2:3000\nECONNREFUSED 127.0.0.1:5432`, 'This app did not start.'],
  [`${FAILED}AggregateError [ECONNREFUSED]:\n connect ECONNREFUSED ::1:5432`, 'This app did not start.'],
  ['There is nothing to run yet. Ask your agent.', 'There is nothing to run yet. Ask your agent.'],
])('%j is told as: %s', (said, message) => {
  // Only the message is compared; remedies and detail aren't covered here.
  expect(explainPreviewError(said).message).toBe(message);
});
