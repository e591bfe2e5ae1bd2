import { compareByPreamble, readJournal } from '@/quarn/daemon/context/run-journal';
import { sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';

/** How runs went under each version of the agents' instructions, for whoever changes them. */
export const runJournalRoutes = routes({
  async 'GET /run-journal'({ response, query }) {
    const entries = await readJournal();
    const least = Math.trunc(Number(query.get('minRuns')));
    const briefings = compareByPreamble(entries, {
      role: query.get('role')?.trim() || undefined,
      minRuns: least > 0 && least < Infinity ? least : undefined,
    });
    sendData(response, { runs: entries.length, briefings });
  },
});
