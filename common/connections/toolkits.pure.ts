/**
 * Other companies' apps, as the connection service names them: a toolkit is a lower-case slug such
 * as `googlesheets`, and its actions begin with it ("GOOGLESHEETS_BATCH_GET").
 */

/** Whether an account of such an app can be used. */
export const isConnectedStatus = (status: string | null | undefined) =>
  /^\s*(?:active|connected|enabled)\s*$/i.test(status ?? '');

/** Names that their owners write in a way no rule would find. */
const NAMES = new Map(
  Object.entries({
    canva: 'Canva',
    canva_tool: 'Canva',
    github: 'GitHub',
    gitlab: 'GitLab',
    gmail: 'Gmail',
    google_classroom: 'Google Classroom',
    google_cloud_vision: 'Google Cloud Vision',
    google_maps: 'Google Maps',
    google_meet: 'Google Meet',
    googleads: 'Google Ads',
    googlebigquery: 'Google BigQuery',
    googlecalendar: 'Google Calendar',
    googleclassroom: 'Google Classroom',
    googledocs: 'Google Docs',
    googledrive: 'Google Drive',
    googlemeet: 'Google Meet',
    googlesheets: 'Google Sheets',
    googleslides: 'Google Slides',
    hubspot: 'HubSpot',
    linkedin: 'LinkedIn',
    mailchimp: 'Mailchimp',
    metaads: 'Meta Ads',
    microsoft_teams: 'Microsoft Teams',
    one_drive: 'OneDrive',
    onedrive: 'OneDrive',
    openai: 'OpenAI',
    opengraph_io: 'OpenGraph.io',
    outlook: 'Outlook',
    paypal: 'PayPal',
    perplexityai: 'Perplexity',
    posthog: 'PostHog',
    quickbooks: 'QuickBooks',
    sendgrid: 'SendGrid',
    survey_monkey: 'SurveyMonkey',
    tiktok: 'TikTok',
    typeform: 'Typeform',
    whatsapp: 'WhatsApp',
    woocommerce: 'WooCommerce',
    wordpress: 'WordPress',
    youtube: 'YouTube',
  }),
);

/** Toolkits that may be recognised inside an action's name, and whose logo the service is sure to have. */
export const CURATED_TOOLKITS: readonly string[] = (
  'airtable asana bitbucket browserbase_tool cal calendly clickup cloudflare cloudflare_api_key ' +
  'cloudflare_browser_rendering coinmarketcap crustdata digital_ocean discord discordbot dropbox ' +
  'dynamics365 elevenlabs excel firecrawl freshdesk freshservice gamma github gitlab gmail ' +
  'google_classroom googleclassroom google_cloud_vision google_maps googleads googlebigquery ' +
  'googlecalendar googledocs googledrive googlemeet google_meet googlesheets googleslides helpdesk ' +
  'heygen hubspot jira lemon_squeezy linear linkedin mailchimp metaads microsoft_teams miro monday ' +
  'nasdaq notion one_drive openai opengraph_io openrouter openweather_api outlook perplexityai pexels ' +
  'pipedrive polygon polygon_io posthog prisma pushover reddit salesforce segment semrush sendgrid ' +
  'sentry slack slackbot square stripe supadata survey_monkey tally tavily telegram tiktok trello ' +
  'vercel whatsapp youtube zendesk'
).split(' ');

/** Longest first, so that `cloudflare_api_key_list` is an action of `cloudflare_api_key`. */
const TOOLKIT_KEYS_BY_LENGTH = [...new Set([...CURATED_TOOLKITS, ...NAMES.keys()])].sort(
  (a, b) => b.length - a.length,
);

const keyOf = (slug: string | null | undefined) => (slug ?? '').trim().toLowerCase();

/** The fixed name of a toolkit, or nothing where only the rule would name it. */
export function curatedToolkitName(slug: string | null | undefined): string | undefined {
  return NAMES.get(keyOf(slug));
}

/** What a person calls the app behind a toolkit: "GitHub", "Digital Ocean". Never empty. */
export function connectionName(slug: string | null | undefined): string {
  const key = keyOf(slug);
  if (key === '') return 'Connected app';
  return (
    NAMES.get(key) ??
    key
      .replace(/[_-]+/g, ' ')
      .replace(/\b\w/g, (letter) => letter.toUpperCase())
      .trim()
  );
}

/** The known toolkit an action belongs to. An unknown company's name is never guessed at. */
export function toolkitOfActionSlug(slug: string | null | undefined): string | undefined {
  const name = keyOf(slug).replace(/[\s-]+/g, '_');
  return TOOLKIT_KEYS_BY_LENGTH.find((key) => name === key || name.startsWith(`${key}_`));
}

/** Spellings of workflow nodes and pages, to the slug under which the service keeps sign-in settings. */
const composioToolkitToSlug: Readonly<Record<string, string>> = {
  exa: 'EXA',
  facebook: 'FACEBOOK',
  gmail: 'GMAIL',
  google_calendar: 'GOOGLECALENDAR',
  google_classroom: 'GOOGLE_CLASSROOM',
  google_docs: 'GOOGLEDOCS',
  google_drive: 'GOOGLEDRIVE',
  google_meet: 'GOOGLEMEET',
  google_sheet: 'GOOGLESHEETS',
  google_slides: 'GOOGLESLIDES',
  hubspot: 'HUBSPOT',
  instagram: 'INSTAGRAM',
  mailchimp: 'MAILCHIMP',
  notion: 'NOTION',
  parallel: 'PARALLEL',
  replicate: 'REPLICATE',
  resend: 'RESEND',
  shopify: 'SHOPIFY',
  slack: 'SLACK',
  stripe: 'STRIPE',
  supabase: 'SUPABASE',
  twelve_data: 'TWELVE_DATA',
  twitter: 'TWITTER',
  zendesk: 'ZENDESK',
};

const NORMALIZED: Readonly<Record<string, string>> = {
  GOOGLE_ADS: 'GOOGLEADS',
  GOOGLE_CALENDAR: 'GOOGLECALENDAR',
  GOOGLE_CLASSROOM: 'GOOGLECLASSROOM',
  GOOGLE_DOCS: 'GOOGLEDOCS',
  GOOGLE_DRIVE: 'GOOGLEDRIVE',
  GOOGLE_MEET: 'GOOGLEMEET',
  GOOGLE_SHEET: 'GOOGLESHEETS',
  GOOGLE_SHEETS: 'GOOGLESHEETS',
  GOOGLE_SLIDES: 'GOOGLESLIDES',
};

/** The service's spelling of an upper-case toolkit name. */
export function normalizeToolkitName(name: string): string {
  return NORMALIZED[name] ?? name;
}

/** The slug under which the service keeps a toolkit's sign-in settings. */
export function authConfigKey(toolkit: string): string {
  return composioToolkitToSlug[keyOf(toolkit)] ?? normalizeToolkitName(toolkit.trim().toUpperCase());
}
