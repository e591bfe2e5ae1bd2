/*
 * Types the requests about a project's business: its config, its settings, a sales overview and
 * the records that BUSINESS_RECORDS lists. The first are written out one by one, while linesFor
 * makes the same set of lines for the whole list of records. A new entry in that list therefore
 * gets reading, adding, changing, deleting and its verbs together.
 */
import { BUSINESS_RECORDS } from '@/common/business/business-records';
import type { BusinessConfig, BusinessSettings } from '@/common/records/business';
import type { SalesOverview } from '@/common/records/commerce';
import { changes, linesFor, shows } from './line';

/** Each kind of record has a schema of its own. */
interface Row {
  /**
   * Only the id is common to the records, so other fields have to be checked before use.
   */
  id: string;
}

// Customers see what these hold: an address of a picture that was cut would show none.
const changed = changes('business').takes<Record<string, unknown>>().unmasked().relays<Row>();

/**
 * A later spread replaces an earlier one with the same key. The six calls of linesFor stay apart
 * because no two share both method and suffix.
 */
export const businessLines = {
  'GET /projects/:projectId/business-config': shows('business').relays<BusinessConfig | null>(),
  'PUT /projects/:projectId/business-config': changes('business')
    .takes<Partial<BusinessConfig>>()
    .unmasked()
    .relays<BusinessConfig | null>(),
  'GET /projects/:projectId/business-settings': shows('business').relays<BusinessSettings | null>(),
  // The brand is part of them.
  'PUT /projects/:projectId/business-settings': changes('business', 'design')
    .takes<Partial<BusinessSettings>>()
    .unmasked()
    .relays<BusinessSettings | null>(),
  'GET /projects/:projectId/analytics/business/overview': shows('business').relays<SalesOverview>(),

  ...linesFor(
    'GET /projects/:projectId/',
    BUSINESS_RECORDS,
    '',
    shows('business').asks<'status' | 'mode'>().relays<Row[]>(),
  ),
  ...linesFor('POST /projects/:projectId/', BUSINESS_RECORDS, '', changed),
  ...linesFor('GET /projects/:projectId/', BUSINESS_RECORDS, '/:recordId', shows('business').relays<Row>()),
  ...linesFor('PATCH /projects/:projectId/', BUSINESS_RECORDS, '/:recordId', changed),
  ...linesFor('DELETE /projects/:projectId/', BUSINESS_RECORDS, '/:recordId', changes('business')),
  ...linesFor('POST /projects/:projectId/', BUSINESS_RECORDS, '/:recordId/:verb', changed),
};
