import { to } from '@/cli/client';
import { command, type Desk, type Group, type Input, misuse } from '@/cli/command';
import { table } from '@/cli/print';
import { parseRecord } from '@/common/daemon/json.pure';
import { needProject } from './project';

type BusinessRecord = Record<string, unknown>;

/** What can be read and written, by the name it is reached under. */
const RESOURCES: Record<string, string> = {
  'business-config': 'what kind of business it is; one record without an id',
  'business-settings': 'its brand, voice and contact details; one record without an id',
  products: 'what is sold',
  'products/<id>/variants': 'the sizes, colours and other forms of one product',
  collections: 'products that are shown together',
  navigations: 'the menus of the shop',
  orders: 'what was ordered, with its line items',
  customers: 'who buys',
  'sales/deals': 'sales under way; verbs: win, lose',
  'sales/pipelines': 'the ways a deal can go; read only',
  'sales/pipelines/<id>/stages': 'the stages of one of them; read only',
  pages: "the site's pages; verb: publish",
  'blog-posts': 'its posts; verb: publish',
  media: 'stored files; read only',
  campaigns: 'messages to many customers',
  'email-templates': 'letters that are sent again and again',
  discounts: 'codes that lower a price',
  'seo-configs': 'what search engines are told',
  'social-accounts': 'where the business is followed',
  'support/conversations': 'what customers ask; verbs: assign (with {"assigned_to": …}), close',
  'analytics/business/overview': 'the sales of the last 30 days; read only',
};

/** Both exist once in a project. */
const SINGLE: ReadonlySet<string> = new Set(['business-config', 'business-settings']);

const isKnown = (resource: readonly string[]) =>
  Object.keys(RESOURCES).some((name) => {
    const parts = name.split('/');
    return (
      parts.length === resource.length && parts.every((part, i) => part === '<id>' || part === resource[i])
    );
  });

function at({ place }: Desk, input: Input, ...more: string[]): string {
  const resource = input.need('resource').split('/').filter(Boolean);
  if (!isKnown(resource))
    throw misuse(
      `There are no records called "${resource.join('/')}". \`brimlet business resources\` names them all.`,
    );
  const id = input.text('id');
  return to('projects', needProject(place), ...resource, ...(id ? [id] : []), ...more);
}

export function bodyOf(input: Input): Record<string, unknown> {
  const body = parseRecord(input.text('body') ?? '');
  if (!body) throw misuse(`It needs --body with one JSON object, such as '{"name": "Cup"}'.`);
  return body;
}

export const BODY = { '--body <json>': 'the fields as one JSON object' };

const asText = (data: unknown) => JSON.stringify(data, null, 2);

/** Whatever the kind of record goes by. */
function nameOf(row: BusinessRecord): string {
  const { first_name, last_name, name, title, order_number, subject, code, page_type, platform, email } = row;
  const person = [first_name, last_name].filter(Boolean).join(' ');
  return String(
    [name, title, order_number, subject, code, page_type, platform, person, email].find(Boolean) ?? '',
  );
}

export const business: Group = {
  name: 'business',
  about: 'the business records: products, orders, customers, deals, pages, campaigns, support',
  guide: `The owner sees and edits the same records on the Business page. \`brimlet business resources\` names them all; a resource
inside another is written with its id, such as \`products/p1/variants\`.

Amounts are whole hundredths of their currency: 1250 is 12.50. Currencies are lower-case codes, such as \`eur\`. Look at a
record of the kind before you write one: its fields are named as they are read.`,
  commands: [
    command<Record<string, string>>({
      usage: 'business resources',
      about: 'The kinds of records there are',
      run: async () => RESOURCES,
      print: (resources) => table(Object.entries(resources), ''),
    }),
    command<unknown>({
      usage: 'business list <resource>',
      about: 'All records of a kind, newest first',
      run: (input, desk) => desk.get(at(desk, input)),
      print: (data) =>
        Array.isArray(data)
          ? table(
              data.map((row: BusinessRecord) => [String(row.id), nameOf(row), row.status as string]),
              'There are none yet.',
            )
          : asText(data),
    }),
    command<unknown>({
      usage: 'business get <resource> [id]',
      about: 'One record with all its fields',
      run: (input, desk) => desk.get(at(desk, input)),
      print: asText,
    }),
    command<BusinessRecord>({
      usage: 'business create <resource>',
      about: 'Add a record',
      only: 'builder',
      options: BODY,
      run: (input, desk) => desk.post(at(desk, input), bodyOf(input)),
      print: (row) => `Added "${nameOf(row)}". Its id is ${row.id}.`,
    }),
    command<BusinessRecord>({
      usage: 'business update <resource> [id]',
      about: 'Change the fields that the body names',
      only: 'builder',
      options: BODY,
      run: (input, desk) => {
        const single = SINGLE.has(input.need('resource'));
        if (!single && !input.has('id')) throw misuse('It needs the id of the record.');
        return desk[single ? 'put' : 'patch'](at(desk, input), bodyOf(input));
      },
      print: () => 'Updated.',
    }),
    command<unknown>({
      usage: 'business delete <resource> <id>',
      about: 'Delete a record; it cannot be undone',
      only: 'builder',
      run: (input, desk) => desk.remove(at(desk, input)),
      print: () => 'Deleted.',
    }),
    command<unknown>({
      usage: 'business action <resource> <id> <verb>',
      about: 'Have something done with a record, such as publishing a page',
      only: 'builder',
      options: BODY,
      run: (input, desk) =>
        desk.post(at(desk, input, input.need('verb')), input.has('body') ? bodyOf(input) : {}),
      print: () => 'Done.',
    }),
  ],
};
