/*
 * Answers requests for the reports in one app's folder, as a list, as a single report or as CSV.
 * The handlers have the app's id resolved to a folder and take the listing from there. The two
 * that want a single report share a lookup, which throws a 404 when it finds none.
 */
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { knownCount, listReports, loadReport, reportCsv } from '@/quarn/daemon/workbench/reports';

/** The reports in an app's folder: all of them, one to look at, or one as a table for other programs. */
export const reportRoutes = routes({
  'GET /apps/:appId/reports': listAll,
  async 'GET /apps/:appId/reports/:reportId'(call) {
    const { folder, entry } = await findReport(call);
    const view = await loadReport(folder, entry);
    sendData(call.response, { appId: call.appId, ...view, ...knownCount(view) });
  },
  'GET /apps/:appId/reports/:reportId/csv': sendTable,
});

async function listAll(call: Call<'GET /apps/:appId/reports'>): Promise<void> {
  const { response, appId } = call;
  const folder = await resolveAppFolder(call, appId);
  const reports = await Promise.all(
    (await listReports(folder)).map(async (entry) => {
      const { title, rows } = await loadReport(folder!, entry);
      return { ...entry, title, rows: rows.length };
    }),
  );
  const note = reports.length > 0 ? null : folder ? NONE_YET : NOT_HERE;
  sendData(response, { appId, folder: folder ?? null, reports, note });
}

/**
 * The id is only compared with those in the listing, so it never becomes part of a path here. A
 * missing folder and an unknown id end in the same 404.
 */
async function findReport(call: Call<'appId' | 'reportId'>) {
  const folder = await resolveAppFolder(call, call.appId);
  const entry = (await listReports(folder)).find(({ id }) => id === call.reportId);
  if (folder && entry) return { folder, entry };
  throw new Refusal(`There is no report called "${call.reportId}".`, 404);
}

async function sendTable(call: Call<'GET /apps/:appId/reports/:reportId/csv'>): Promise<void> {
  const { response, reportId } = call;
  const { folder, entry } = await findReport(call);
  const csv = await reportCsv(folder, entry);
  // `Q1 sales/eu` becomes `Q1-sales-eu`, so no quote or line break can end the quoted file name in
  // the header early.
  const name = reportId.replace(/[^\w.-]/g, '-').slice(0, 60);
  // The length has to count bytes, not characters: `é` is one character but two bytes in UTF-8.
  response.writeHead(200, {
    'content-type': 'text/csv; charset=utf-8',
    'content-length': Buffer.byteLength(csv),
    'content-disposition': `attachment; filename="${name || 'report'}.csv"`,
  });
  response.end(csv);
}

const NONE_YET = "No reports yet. A step that analyses data writes one into this app's `reports` folder.";
const NOT_HERE = "This app's folder isn't on this computer, so its reports can't be read.";
