/*
 * Checks what the owner is told when sending an answer to the cloud fails. Each row pairs the
 * error of the send with the request as it is read afterwards, because the outcome depends on
 * both.
 */
import { expect, test, vi } from 'vitest';
import type { AiRequest } from '@/common/records/ai-request';
import { getAiRequestById, respondToAiRequest } from '@/src/actions/ai-requests';
import { CloudError } from '@/src/actions/cloud-error';
import { respondToRequest } from './request-routing';

vi.mock('@/src/actions/ai-requests');

const lost = new CloudError('Couldn’t reach the service.');
const refused = new CloudError('It is closed.', 409);
const taken = { ok: false, gone: true, message: 'That request was already answered.' };

// The first two rows differ only in the stored value: "Blue" is what was sent, "Green" is
// another's answer. The third stores "Blue" as well, but a refusal with 409 still means the answer
// came too late.
test.each([
  ['arrived, and only the cloud’s answer got lost', lost, 'responded', 'Blue', { ok: true }],
  ['came after somebody else’s', lost, 'responded', 'Green', taken],
  ['was refused, since the question was answered', refused, 'responded', 'Blue', taken],
  [
    'never arrived',
    lost,
    'pending',
    null,
    { ok: false, message: `The answer couldn’t be sent. ${lost.message}` },
  ],
])('an answer to a question %s', async (_, error, status, value, outcome) => {
  vi.mocked(respondToAiRequest).mockRejectedValue(error);
  vi.mocked(getAiRequestById).mockResolvedValue({ status, response: { value } } as AiRequest);
  expect(await respondToRequest('r1', { value: 'Blue' })).toEqual(outcome);
});
