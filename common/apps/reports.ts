/** A table that a step of work left in the app's folder as its evidence. */

/** Null is a figure that nobody has, which is something else than 0. */
export type ReportCell = number | string | null;

export interface ReportColumn {
  key: string;
  label: string;
  type: 'number' | 'text';
  /** Such as a currency or a percent sign. */
  unit?: string;
}

export interface ReportView {
  id: string;
  title: string;
  description: string | null;
  columns: ReportColumn[];
  rows: Record<string, ReportCell>[];
  /** The column that names the bars, and the one that measures them. */
  chart: { labelKey: string; valueKey: string } | null;
  source: string | null;
  generatedAt: string | null;
  /** Sentences for the owner about what is wrong or left out. */
  notes: string[];
}

/** `GET /v1/apps/:appId/reports/:reportId` */
export interface ReportDetail extends ReportView {
  appId: string;
  /** How many rows of the chart have a figure, and how many have none. */
  known: number;
  missing: number;
}

interface ReportSummary extends Pick<ReportView, 'id' | 'title' | 'generatedAt'> {
  rows: number;
}

/** `GET /v1/apps/:appId/reports` */
export interface ReportList {
  appId: string;
  folder: string | null;
  /** The newest first. */
  reports: ReportSummary[];
  /** Why there are none. */
  note: string | null;
}
