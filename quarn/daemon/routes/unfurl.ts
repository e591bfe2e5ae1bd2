/*
 * Answers an address from the query with what `previewLink` finds there; a missing or blank one is
 * refused before anything is looked up.
 */
import { previewLink } from '@/quarn/daemon/runs/link-fetch';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';

/** What a link in a message leads to. */
export const unfurlRoutes = routes({
  async 'GET /unfurl'({ response, query }) {
    const address = query.get('url')?.trim();
    if (!address) throw new Refusal('Which address?');
    sendData(response, await previewLink(address));
  },
});
