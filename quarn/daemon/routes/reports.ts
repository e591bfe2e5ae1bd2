import type { ReportDetail, ReportList } from '@/common/apps/reports';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { knownCount, listReports, loadReport, reportCsv } from '@/quarn/daemon/workbench/reports';
import { passAppHere } from './apps';

/** The reports in an app's folder: all of them, one to look at, or one as a table for other programs. */
export const handleReports: RouteHandler = async (_request, response, context) => {
  const [family, appId = '', part, id, form, ...more] = context.segments;
  if (context.method !== 'GET' || family !== 'apps' || part !== 'reports') return false;
  if ((form !== undefined && form !== 'csv') || more.length > 0) return false;
  if (!(await passAppHere({ ...context, appId }))) return true;

  const folder = await resolveAppFolder(context, appId);
  const entries = await listReports(folder);
  if (!id) {
    const reports = await Promise.all(
      entries.map(async (entry) => {
        const { title, rows } = await loadReport(folder!, entry);
        return { ...entry, title, rows: rows.length };
      }),
    );
    const note = reports.length > 0 ? null : folder ? NONE_YET : NOT_HERE;
    sendData(response, { appId, folder: folder ?? null, reports, note } satisfies ReportList);
    return true;
  }

  const entry = entries.find((one) => one.id === id);
  if (!folder || !entry) {
    sendError(response, 'bad_request', `There is no report called "${id}".`, 404);
  } else if (form) {
    const csv = await reportCsv(folder, entry);
    const name = id.replace(/[^\w.-]/g, '-').slice(0, 60);
    response.writeHead(200, {
      'content-type': 'text/csv; charset=utf-8',
      'content-length': Buffer.byteLength(csv),
      'content-disposition': `attachment; filename="${name || 'report'}.csv"`,
    });
    response.end(csv);
  } else {
    const view = await loadReport(folder, entry);
    sendData(response, { appId, ...view, ...knownCount(view) } satisfies ReportDetail);
  }
  return true;
};

const NONE_YET = "No reports yet. A step that analyses data writes one into this app's `reports` folder.";
const NOT_HERE = "This app's folder isn't on this computer, so its reports can't be read.";
