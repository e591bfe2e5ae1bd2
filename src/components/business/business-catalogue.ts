/*
 * Fixed tables that describe a business, from its kind and capabilities to currencies, brand
 * colours, text fields and networks, with small lookups over them. They are built once when the
 * module loads, and nothing here changes them afterwards. Business types and capabilities meet in
 * the has_ keys of BusinessFlag, so the flags a type suggests can be matched to capabilities by
 * key. Where no table has a label for a value, the lookups fall back to inWords.
 */
import { BUSINESS_FLAGS } from '@/common/business/business-flags';
import type { BusinessFlag } from '@/common/records/business';
import { inWords } from '@/src/components/records/cell-format.pure';
import type { FieldSpec } from '@/src/components/records/record-body.pure';

/** What the set-up offers to choose from. */

export interface BusinessType {
  /**
   * The key that businessType searches by. It has to be unique, since the first match wins.
   */
  value: string;
  label: string;
  subtypes: readonly { value: string; label: string }[];
  /** What such a business usually needs. */
  flags: readonly BusinessFlag[];
}

/**
 * Builds an entry from space-separated words, so a word of several parts needs underscores:
 * home_and_garden is one subtype, and the flag inventory becomes has_inventory. An empty subtypes
 * string is caught because splitting it would give one empty subtype; flags have no such check and
 * need at least one word. The cast hides a misspelt flag from the type checker.
 */
const type = (value: string, label: string, subtypes: string, flags: string): BusinessType => ({
  value,
  label,
  subtypes: subtypes ? subtypes.split(' ').map((each) => ({ value: each, label: inWords(each) })) : [],
  flags: flags.split(' ').map((flag) => `has_${flag}` as BusinessFlag),
});

/**
 * The events entry, for example, comes out with four subtypes and the flags has_services,
 * has_bookings and has_waitlist, while other has an empty subtype list.
 */
export const BUSINESS_TYPES: readonly BusinessType[] = [
  type(
    'retail',
    'Shop',
    'fashion electronics home_and_garden beauty groceries books handmade',
    'physical_products inventory shipping',
  ),
  type(
    'restaurant',
    'Restaurant or café',
    'cafe restaurant bar bakery food_truck catering',
    'physical_products bookings tipping table_management',
  ),
  type(
    'services',
    'Professional services',
    'agency consulting legal accounting design',
    'services invoicing quotes',
  ),
  type(
    'appointments',
    'Appointments',
    'salon spa fitness clinic tutoring',
    'services bookings tipping loyalty_program',
  ),
  type(
    'digital',
    'Digital products',
    'software courses music templates games',
    'digital_products digital_delivery',
  ),
  type(
    'subscription',
    'Subscription',
    'software_service membership newsletter boxes',
    'subscriptions invoicing',
  ),
  type(
    'trades',
    'Trades and repairs',
    'building plumbing electrical cleaning cars',
    'services quotes invoicing',
  ),
  type('events', 'Events', 'concerts conferences classes venue', 'services bookings waitlist'),
  type(
    'wholesale',
    'Wholesale',
    'manufacturer distributor import',
    'physical_products inventory shipping invoicing quotes',
  ),
  type('other', 'Something else', '', 'services'),
];

/**
 * Typed as a full record, so a flag added to BusinessFlag doesn't compile until it has a help text
 * here.
 */
const HELP: Record<BusinessFlag, string> = {
  has_physical_products: 'Things you hand over or send',
  has_digital_products: 'Files, licences and other downloads',
  has_services: 'Work you do for customers',
  has_subscriptions: 'Payments that come back every month or year',
  has_bookings: 'Customers reserve a time',
  has_inventory: 'Know what is left in stock',
  has_shipping: 'Send orders to an address',
  has_digital_delivery: 'Buyers get a link right away',
  has_invoicing: 'Bill customers after the work',
  has_quotes: 'Offer a price before the order',
  has_tipping: 'Customers can add a tip',
  has_table_management: 'Seat guests and see free tables',
  has_loyalty_program: 'Reward those who come back',
  has_waitlist: 'Keep a list when you are full',
};

/**
 * Follows the key order of BUSINESS_FLAGS. The label is made from the value stored there, not from
 * the has_ key; the cast is needed because Object.keys returns plain strings.
 */
export const CAPABILITIES = (Object.keys(BUSINESS_FLAGS) as BusinessFlag[]).map((key) => ({
  key,
  label: inWords(BUSINESS_FLAGS[key]),
  help: HELP[key],
}));

/** Every currency that amounts can be written in, and those most in use first. */
export const CURRENCIES = [...new Set(['USD', 'EUR', 'GBP', ...Intl.supportedValuesOf('currency')])].map(
  (code) => code.toLowerCase(),
);

/**
 * The order decides which bad colour colorProblem reports first. A fallback also feeds the colour
 * input directly, which takes a # and six hex digits, so a colour name wouldn't work here. Roles
 * with other keys are treated as imported by BrandColorFields.
 */
export const BRAND_COLORS = [
  { key: 'primary', label: 'Primary', fallback: '#2563EB' },
  { key: 'accent', label: 'Accent', fallback: '#F59E0B' },
  { key: 'background', label: 'Background', fallback: '#FFFFFF' },
  { key: 'text', label: 'Text', fallback: '#1F2937' },
];

/** How the business speaks, and to whom: agents read it before they write in its name. */
export const IDENTITY_FIELDS: readonly FieldSpec[] = [
  { key: 'tagline', placeholder: 'Clothes that outlast the trend.' },
  { key: 'target_audience', placeholder: 'Teens who care where things come from' },
  { key: 'brand_voice', type: 'textarea', placeholder: 'Warm and plain. Short sentences, no jargon.' },
  {
    key: 'mission_statement',
    label: 'Mission',
    type: 'textarea',
    placeholder: 'Make good clothes that nobody has to throw away.',
  },
  {
    key: 'unique_selling_proposition',
    label: 'What makes you different',
    type: 'textarea',
    placeholder: 'Free repairs for as long as you wear it.',
  },
];

/**
 * Kept out of IDENTITY_FIELDS, so a form that goes through that list has to add this one itself.
 */
export const DESCRIPTION_FIELD: FieldSpec = {
  key: 'brand_description',
  type: 'textarea',
  placeholder: 'Sustainable everyday apparel for teens.',
};

/**
 * Undefined for a value that no entry has; the match is exact, including case.
 */
export const businessType = (value: string) => BUSINESS_TYPES.find((each) => each.value === value);

/**
 * An unknown type and an unknown subtype end the same way, with the subtype itself put into words,
 * so a stored value outside the table still gets a label.
 */
export const subtypeLabel = (typeValue: string, subtype: string) =>
  businessType(typeValue)?.subtypes.find(({ value }) => value === subtype)?.label ?? inWords(subtype);

/** Where people find a business, by the names these places give themselves. */
export const NETWORKS: Readonly<Record<string, string>> = {
  website: 'Website',
  instagram: 'Instagram',
  facebook: 'Facebook',
  linkedin: 'LinkedIn',
  youtube: 'YouTube',
  tiktok: 'TikTok',
};
/**
 * The key linkedin gives LinkedIn from the table; a key that isn't listed is put into words
 * instead.
 */
export const networkName = (key: string): string => NETWORKS[key] ?? inWords(key);
