import { BUSINESS_RECORDS, type BusinessRecords } from '@/common/business/business-records';
import type { BusinessConfig, BusinessSettings } from '@/common/records/business';
import type { SalesOverview } from '@/common/records/commerce';
import { changes, shows } from './line';

/** Each kind of record has a schema of its own. */
interface Row {
  id: string;
}

/** The same line for the records of every kind, or for what lies `below` them. */
const each = <Method extends string, Below extends string, Line>(method: Method, below: Below, line: Line) =>
  Object.fromEntries(
    BUSINESS_RECORDS.map((records) => [`${method} /projects/:projectId/${records}${below}`, line]),
  ) as Record<`${Method} /projects/:projectId/${BusinessRecords}${Below}`, Line>;

const changed = changes('business').takes<Record<string, unknown>>().relays<Row>();

export const businessLines = {
  'GET /projects/:projectId/business-config': shows('business').relays<BusinessConfig | null>(),
  'PUT /projects/:projectId/business-config': changes('business')
    .takes<Partial<BusinessConfig>>()
    .relays<BusinessConfig | null>(),
  'GET /projects/:projectId/business-settings': shows('business').relays<BusinessSettings | null>(),
  // The brand is part of them.
  'PUT /projects/:projectId/business-settings': changes('business', 'design')
    .takes<Partial<BusinessSettings>>()
    .relays<BusinessSettings | null>(),
  'GET /projects/:projectId/analytics/business/overview': shows('business').relays<SalesOverview>(),

  ...each('GET', '', shows('business').asks<'status' | 'mode'>().relays<Row[]>()),
  ...each('POST', '', changed),
  ...each('GET', '/:recordId', shows('business').relays<Row>()),
  ...each('PATCH', '/:recordId', changed),
  ...each('DELETE', '/:recordId', changes('business')),
  ...each('POST', '/:recordId/:verb', changed),
};
