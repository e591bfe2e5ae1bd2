/*
 * Describes a domain together with the DNS entries it needs and the steps that a diagnosis
 * suggests. The smaller schemas are built first and nested in Domain, from which the exported type
 * is derived.
 */
import { flag, id, listIn, maybe, optional, type Read, record, text, textOr } from './schema';

/**
 * One shape serves a step's records, required_records and verification, so a change here reaches
 * all three.
 */
const DnsRecord = record({ type: textOr(''), name: textOr(''), value: textOr('') });

const DomainStep = record({
  title: textOr(''),
  detail: text(),
  records: listIn(DnsRecord),
  intent: text(),
});

/** A name that an app's owner bought, and what is still to be done for it. */
export const Domain = record({
  id: id(),
  domain: textOr(''),
  status: text(),
  verified: flag(),
  is_primary: flag(),
  diagnosis: optional(
    maybe(
      record({
        code: text(),
        title: text(),
        message: text(),
        action: text(),
        next_steps: listIn(DomainStep),
      }),
    ),
  ),
  required_records: listIn(DnsRecord),
  verification: listIn(DnsRecord),
  last_checked_at: text(),
});

export type DnsRecord = Read<typeof DnsRecord>;
export type Domain = Read<typeof Domain>;
