import punycode from 'punycode/punycode.js';
import type { Domain } from '@/common/records/domain';

/** The name as its owner writes it. For the internet "bäckerei.example" is "xn--bckerei-5wa.example". */
export const writtenDomain = ({ domain }: Pick<Domain, 'domain'>) => punycode.toUnicode(domain);

export const isLiveDomain = ({ verified, status }: Domain) => verified || status === 'active';

/** Records stand in the way that have to be changed first. */
export const hasWrongRecords = ({ diagnosis }: Domain) =>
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
