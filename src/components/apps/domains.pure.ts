export interface DnsRecord {
  type: string;
  name: string;
  value: string;
}

/** A name that an app's owner bought, and what is still to be done for it. */
export interface DomainRecord {
  id: string;
  domain: string;
  status?: string;
  verified?: boolean;
  is_primary?: boolean;
  diagnosis?: {
    code?: string;
    title?: string;
    message?: string;
    action?: string;
    next_steps?: { title: string; detail?: string; records?: DnsRecord[]; intent?: string }[];
  };
  required_records?: DnsRecord[];
  verification?: DnsRecord[];
  last_checked_at?: string | null;
}

export const isLiveDomain = ({ verified, status }: DomainRecord) => Boolean(verified) || status === 'active';

/** Records stand in the way that have to be changed first. */
export const hasWrongRecords = ({ diagnosis }: DomainRecord) =>
  diagnosis?.code === 'wrong_records' || diagnosis?.code === 'conflicts';

/** The bare name of what somebody typed or copied from a browser. */
export const domainIn = (typed: string) =>
  typed
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/\/.*$/, '');

/** Under these Brimlet and its hosting give out names by themselves. */
const GIVEN_OUT = [
  process.env.NEXT_PUBLIC_BRIMLET_APPS_DOMAIN,
  process.env.NEXT_PUBLIC_BRIMLET_HOSTING_DOMAIN || 'vercel.app',
].filter(Boolean);

export const isGivenOut = (domain: string) => GIVEN_OUT.some((parent) => domain.endsWith(`.${parent}`));
