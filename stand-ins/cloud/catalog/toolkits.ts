/**
 * Other companies' apps that a project can connect. None of them is reached from here: connecting ends on our
 * own consent page, and an action is recorded and says that it was only simulated.
 */
export interface ToolkitAction {
  /**
   * Starts with the toolkit's slug, which keeps equal actions apart: Gmail and Resend both have
   * `SEND_EMAIL`, and Facebook, Instagram and Twitter all have `CREATE_POST`.
   */
  slug: string;
  name: string;
  description: string;
  parameters: Record<string, { type: string }>;
  /**
   * Names of parameters that must be given. `action` puts at most one here, even where a call
   * would hardly make sense without the others.
   */
  required: string[];
}

interface ToolkitEvent {
  slug: string;
  display_name: string;
}

export interface CatalogToolkit {
  slug: string;
  name: string;
  /** How it is connected: on a consent page, or with a key that the person has. */
  scheme: 'OAUTH2' | 'API_KEY';
  actions: ToolkitAction[];
  events: ToolkitEvent[];
}

/** `NAME: what it does (argument, argument)`, the first argument required. */
function action(toolkit: string, line: string): ToolkitAction {
  // The line has to fit the pattern exactly, with a space before the bracket, and the brackets are
  // needed even when empty. One that doesn't fit makes `exec` return null, and the destructuring
  // then throws while the module loads.
  const [, name, description, list] = /^(\w+): (.+) \((.*)\)$/.exec(line)!;
  // Splitting an empty list gives one empty string, so without the filter `LIST_COURSES: Lists
  // courses ()` would get a parameter with no name. Arguments have to be separated by a comma and
  // one space.
  const names = list!.split(', ').filter(Boolean);
  // `SEND_EMAIL` turns into "send email" here and into "Send email" below, while the slug keeps
  // the original spelling: `GMAIL_SEND_EMAIL`.
  const words = name!.toLowerCase().replaceAll('_', ' ');
  return {
    slug: `${toolkit}_${name}`,
    name: words[0]!.toUpperCase() + words.slice(1),
    description: `${description}.`,
    parameters: Object.fromEntries(names.map((key) => [key, { type: 'string' }])),
    required: names.slice(0, 1),
  };
}

/**
 * Expands the short notation of the list below. Events are given by their display name, from which
 * the slug follows: "New message" of Gmail becomes `GMAIL_NEW_MESSAGE`, so rewording an event also
 * changes its slug. To pass a scheme, the events must be given too, if only as an empty list.
 */
const toolkit = (
  slug: string,
  name: string,
  actions: string[],
  events: string[] = [],
  scheme: CatalogToolkit['scheme'] = 'OAUTH2',
): CatalogToolkit => ({
  slug,
  name,
  scheme,
  actions: actions.map((line) => action(slug, line)),
  events: events.map((event) => ({
    slug: `${slug}_${event.toUpperCase().replaceAll(' ', '_')}`,
    display_name: event,
  })),
});

/**
 * The workflow steps are derived from this list as well: each toolkit becomes one node type,
 * described by its first action. Put the most telling action first, and give every toolkit at
 * least one, or that description is empty.
 */
export const TOOLKITS: CatalogToolkit[] = [
  toolkit(
    'GMAIL',
    'Gmail',
    [
      'SEND_EMAIL: Sends an e-mail (recipient_email, subject, body)',
      'FETCH_EMAILS: Reads the newest e-mails (query, max_results)',
    ],
    ['New message'],
  ),
  toolkit(
    'GOOGLESHEETS',
    'Google Sheets',
    [
      'BATCH_GET: Reads ranges of a sheet (spreadsheet_id, ranges)',
      'ADD_ROW: Adds a row to a sheet (spreadsheet_id, values)',
    ],
    ['New row'],
  ),
  toolkit(
    'GOOGLEDRIVE',
    'Google Drive',
    ['FIND_FILE: Finds files (query)', 'DOWNLOAD_FILE: Reads a file (file_id)'],
    ['New file'],
  ),
  toolkit('GOOGLEDOCS', 'Google Docs', [
    'CREATE_DOCUMENT: Writes a document (title, text)',
    'GET_DOCUMENT: Reads a document (id)',
  ]),
  toolkit('GOOGLESLIDES', 'Google Slides', ['CREATE_PRESENTATION: Makes a presentation (title)']),
  toolkit(
    'GOOGLECALENDAR',
    'Google Calendar',
    ['CREATE_EVENT: Adds an event (title, start, end)', 'FIND_EVENT: Finds events (query, from, to)'],
    ['New event'],
  ),
  toolkit('GOOGLEMEET', 'Google Meet', ['CREATE_MEET: Opens a meeting (title)']),
  toolkit('GOOGLE_CLASSROOM', 'Google Classroom', ['LIST_COURSES: Lists courses ()']),
  toolkit(
    'SLACK',
    'Slack',
    ['SEND_MESSAGE: Posts to a channel (channel, text)', 'LIST_CHANNELS: Lists the channels ()'],
    ['New message'],
  ),
  toolkit(
    'NOTION',
    'Notion',
    ['CREATE_PAGE: Writes a page (parent_id, title, text)', 'SEARCH_PAGES: Finds pages (query)'],
    ['New page'],
  ),
  toolkit(
    'HUBSPOT',
    'HubSpot',
    ['CREATE_CONTACT: Adds a contact (email, first_name, last_name)', 'LIST_CONTACTS: Lists contacts ()'],
    ['New contact'],
  ),
  toolkit(
    'SHOPIFY',
    'Shopify',
    ['LIST_ORDERS: Lists orders (status)', 'LIST_PRODUCTS: Lists products ()'],
    ['New order'],
  ),
  toolkit('MAILCHIMP', 'Mailchimp', ['ADD_MEMBER: Adds a reader to a list (list_id, email)']),
  toolkit('FACEBOOK', 'Facebook', ['CREATE_POST: Posts to a page (page_id, message)']),
  toolkit('INSTAGRAM', 'Instagram', ['CREATE_POST: Posts a picture (image_url, caption)']),
  toolkit('TWITTER', 'Twitter', ['CREATE_POST: Posts a text (text)']),
  toolkit('ZENDESK', 'Zendesk', ['CREATE_TICKET: Opens a ticket (subject, description)'], ['New ticket']),
  toolkit(
    'GITHUB',
    'GitHub',
    ['CREATE_ISSUE: Opens an issue (repository, title, body)', 'LIST_ISSUES: Lists issues (repository)'],
    ['New issue'],
  ),
  toolkit(
    'STRIPE',
    'Stripe',
    ['LIST_CUSTOMERS: Lists customers ()', 'LIST_PAYMENTS: Lists payments ()'],
    ['New payment'],
    'API_KEY',
  ),
  toolkit('RESEND', 'Resend', ['SEND_EMAIL: Sends an e-mail (to, subject, html)'], [], 'API_KEY'),
  toolkit('SUPABASE', 'Supabase', ['LIST_PROJECTS: Lists projects ()'], [], 'API_KEY'),
  toolkit('REPLICATE', 'Replicate', ['RUN_MODEL: Runs a model (model, input)'], [], 'API_KEY'),
  toolkit('TWELVE_DATA', 'Twelve Data', ['GET_PRICE: Reads a price (symbol)'], [], 'API_KEY'),
  toolkit('EXA', 'Exa', ['SEARCH: Searches the web (query)'], [], 'API_KEY'),
  toolkit('PARALLEL', 'Parallel', ['SEARCH: Searches the web (query)'], [], 'API_KEY'),
];

/**
 * Reduces a name to capitals and digits, so `twelve-data`, "Twelve Data" and `TWELVE_DATA` all
 * become `TWELVEDATA`. Two slugs that differ in punctuation alone would collide, and the first in
 * the list would win.
 */
const key = (name: string) => name.toUpperCase().replace(/[^A-Z0-9]/g, '');

/** A toolkit by its slug, in any case and spelling. */
export const findToolkit = (name: string) => TOOLKITS.find(({ slug }) => key(slug) === key(name));

/**
 * Returns the action with its toolkit, which the action itself doesn't name. More strict than
 * `findToolkit`: case is ignored but punctuation counts, so `gmail_send_email` is found and
 * `gmail-send-email` is not.
 */
export const findAction = (slug: string) =>
  TOOLKITS.flatMap((owner) => owner.actions.map((found) => ({ owner, found }))).find(
    ({ found }) => found.slug === slug.toUpperCase(),
  );

/**
 * Wraps the parameters as a JSON Schema of an object. It hands on the toolkit's own `parameters`
 * and `required`, not copies, so a caller that changes the result changes the catalog.
 */
export const schemaOf = ({ parameters: properties, required }: ToolkitAction) => ({
  type: 'object',
  properties,
  required,
});

/**
 * Derived from the slug alone, so it stays the same across runs without being stored:
 * `TWELVE_DATA` gives `ac_twelve_data`. Renaming a slug changes this id too.
 */
export const authConfigId = ({ slug }: CatalogToolkit) => `ac_${slug.toLowerCase()}`;
