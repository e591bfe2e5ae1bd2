import { type UpstreamRequest, type UpstreamResult, understood } from '@/quarn/daemon/cloud/upstream';

/** The cloud for code that is tested without one: what it answers is read as if it had come from there. */
export const answeringCloud = (answer: (request: UpstreamRequest) => unknown) => ({
  call: async <T>(request: UpstreamRequest<T>) =>
    understood((await answer(request as UpstreamRequest)) as UpstreamResult, request.reads),
});
