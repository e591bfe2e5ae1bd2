/*
 * Gives the kinds of business records one set of commands, in which the typed resource chooses the
 * route. `meant` matches it against RESOURCES and takes out the id inside it, `meantRecords`
 * allows only kinds with many records, and `meantRecord` adds the id of one. After creating or
 * updating, the answer is compared with what was sent, and names that found no place come back as
 * `left_out` for printing. `bodyFromInput` and BODY also serve commands outside this group.
 */
import { type CommandInput, command, type Desk, type Group, misuse } from '@/cli/command';
import { table } from '@/cli/print';
import { BUSINESS_RECORDS, type BusinessRecords } from '@/common/business/business-records';
import { isRecord, parseExactly } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { id, openRecord, otherSpelling } from '@/common/records/schema';
import { needProject } from './project';

/**
 * The kinds added here exist once for a project and have no id. RESOURCES has this type as its
 * key, so a new kind doesn't compile until it is described there.
 */
type Resource = BusinessRecords | 'business-config' | 'business-settings' | 'analytics/business/overview';

/** What can be read and written, by where it lies. */
const RESOURCES: Record<Resource, string> = {
  'business-config': 'what kind of business it is; one record without an id',
  'business-settings': 'its brand, voice and contact details; one record without an id',
  products: 'what is sold',
  'products/:productId/variants': 'the sizes, colours and other forms of one product',
  collections: 'products that are shown together',
  navigations: 'the menus of the shop',
  orders: 'what was ordered, with its line items',
  customers: 'who buys',
  'sales/deals': 'sales under way; verbs: win, lose',
  'sales/pipelines': 'the ways a deal can go; read only',
  'sales/pipelines/:pipelineId/stages': 'the stages of one of them; read only',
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

/**
 * A part such as `:productId` stands for whatever is typed in its place.
 */
const isName = (part: string | undefined) => part?.startsWith(':');

/** What is meant, and the names in its address. */
function meant(input: CommandInput, { place }: Desk) {
  // Empty parts are dropped, so `/orders/` means the same as `orders`.
  const given = input.need('resource').split('/').filter(Boolean);
  // The number of parts must agree, which keeps `products` apart from
  // `products/:productId/variants`. Then each fixed part must be equal, while a named one takes
  // anything. `orders/5` matches nothing, because the id of a record is an argument of its own.
  const resource = (Object.keys(RESOURCES) as Resource[]).find((name) => {
    const parts = name.split('/');
    return parts.length === given.length && parts.every((part, i) => isName(part) || part === given[i]);
  });
  if (!resource)
    throw misuse(
      `There are no records called "${given.join('/')}". \`brimlet business resources\` names them all.`,
    );
  // For `products/p1/variants` the named part is at 1, so the owner is p1. Without a named part
  // findIndex gives -1, there is nothing at that place, and the owner is empty.
  const owner = given[resource.split('/').findIndex(isName)] ?? '';
  // The one id is offered under both names, since a resource has at most one of them in its
  // address.
  const names = { projectId: needProject(place), productId: owner, pipelineId: owner };
  return { resource, names };
}

/** The same for what there are many of. */
function meantRecords(input: CommandInput, desk: Desk) {
  const { resource, names } = meant(input, desk);
  if (!isListed(resource)) throw misuse(`There is only one "${resource}", without an id.`);
  return { records: resource, names };
}

/**
 * Besides answering, this narrows the type: past the check in `meantRecords` the compiler knows a
 * kind that has ids.
 */
const isListed = (resource: Resource): resource is BusinessRecords =>
  BUSINESS_RECORDS.some((records) => records === resource);

/**
 * The kind is checked before the id is asked for, so a wrong resource is reported first.
 */
function meantRecord(input: CommandInput, desk: Desk) {
  const { records, names } = meantRecords(input, desk);
  return { records, names: { ...names, recordId: input.need('id') } };
}

/**
 * Whatever isn't a JSON object, such as a number, is refused here. Callers can therefore spread
 * the result or look for keys in it without a check of their own.
 */
export function bodyFromInput(input: CommandInput): Record<string, unknown> {
  const body = parseExactly(input.text('body') ?? '');
  if (!isRecord(body)) throw misuse(`It needs --body with one JSON object, such as '{"name": "Cup"}'.`);
  return body;
}

export const BODY = { '--body <json>': 'the fields as one JSON object' };

const asText = (data: unknown) => JSON.stringify(data, null, 2);

/** The names of what was sent and isn't there, also in the records inside it: "line_items.price". */
function missingIn(kept: unknown, sent: unknown, place = ''): string[] {
  // Lists are compared place by place, and the Set names a finding once: two line items that both
  // lost their price give one "line_items.price". Where the kept list is shorter, a record beyond
  // its end has nothing to be compared with and adds no name.
  if (Array.isArray(kept) && Array.isArray(sent))
    return [...new Set(sent.flatMap((each, at) => missingIn(kept[at], each, place)))];
  // Names are compared, never values. At a plain value, or where only one side is a record, the
  // search ends without a finding.
  if (!isRecord(kept) || !isRecord(sent)) return [];
  return Object.entries(sent).flatMap(([name, value]) => {
    // A field also counts as kept under its other spelling, and the search goes on below the name
    // that was found. With `{"line_items": [{"price": 5}]}` sent and `{"line_items": [{"id": 1}]}`
    // kept, `line_items` is found, `place` becomes "line_items.", and `price` comes out as
    // "line_items.price".
    const found = [name, otherSpelling(name)].find((each) => each in kept);
    return found ? missingIn(kept[found], value, `${place}${name}.`) : [place + name];
  });
}

/**
 * The record as it is kept, with the names of what it has no place for: the cloud leaves that out without a word, and before
 * the first record of a kind nobody can have seen its fields.
 */
function asKept(record: unknown, sent: Record<string, unknown>): unknown {
  // When everything found its place the answer is returned as it came, without a `left_out`.
  // Otherwise a copy gets it.
  const left_out = missingIn(record, sent);
  return isRecord(record) && left_out.length > 0 ? { ...record, left_out } : record;
}

/**
 * The counterpart of `asKept`: an empty text when nothing was left out, so it can be put after any
 * sentence. `left_out` is taken off before the record is shown, since it is no field of the
 * record.
 */
function leftOut(data: unknown): string {
  if (!isRecord(data) || !Array.isArray(data.left_out)) return '';
  const { left_out, ...record } = data;
  return `\nLeft out, since it has no such field: ${left_out.join(', ')}. This is what it has:\n${asText(record)}`;
}

/** Whatever the kind of record goes by. */
function nameOf(row: Record<string, unknown>): string {
  const { name, title, order_number, subject, code, page_type, platform } = row;
  const { first_name, last_name, company_name, email } = row;
  const person = [first_name, last_name].filter(Boolean).join(' ');
  // The first that isn't empty wins, so the order decides: an order with the number 1001 and an
  // email goes by 1001. A customer with only the last name Berg becomes "Berg" without a space,
  // and one without any name goes by the company or else the email.
  const names = [name, title, order_number, subject, code, page_type, platform, person, company_name, email];
  return String(names.find(Boolean) ?? '');
}

export const business: Group = {
  name: 'business',
  about: 'the business records: products, orders, customers, deals, pages, campaigns, support',
  guide: `The owner sees and edits the same records on the Business page. \`brimlet business resources\` names them all; a resource
inside another is written with its id, such as \`products/p1/variants\`.

Amounts are whole hundredths of their currency, also where it has no cents: 1250 is 12.50 euros, and 98000 is 980 yen.
Currencies are lower-case codes, such as \`eur\`. Look at a record of the kind before you write one: its fields are named as
they are read.`,
  commands: [
    command<Record<string, string>>({
      usage: 'business resources',
      about: 'The kinds of records there are',
      // The kinds are shown the way they are typed: `products/:productId/variants` becomes
      // `products/<id>/variants`. Replacing the first match is enough, as no address has two
      // names.
      run: async () =>
        Object.fromEntries(
          Object.entries(RESOURCES).map(([name, about]) => [name.replace(/:\w+/, '<id>'), about]),
        ),
      print: (resources) => table(Object.entries(resources), ''),
    }),
    command<unknown>({
      usage: 'business list <resource>',
      about: 'All records of a kind, newest first',
      // The single records are allowed here as well, since `meant` doesn't ask whether there are
      // many. An answer that is no list is printed as JSON.
      run(input, desk) {
        const { resource, names } = meant(input, desk);
        return desk.get(to(`/projects/:projectId/${resource}`, names));
      },
      print: (data) =>
        Array.isArray(data)
          ? table(
              data.map((row) => [String(row.id), nameOf(row), row.status]),
              'There are none yet.',
            )
          : asText(data),
    }),
    command<unknown>({
      usage: 'business get <resource> [id]',
      about: 'One record with all its fields',
      run(input, desk) {
        // An id makes sense only for kinds with many records, which `meantRecord` checks. Without
        // one this reads the same address as `list`, so `business-config` gives its one record.
        if (input.has('id')) {
          const { records, names } = meantRecord(input, desk);
          return desk.get(to(`/projects/:projectId/${records}/:recordId`, names));
        }
        const { resource, names } = meant(input, desk);
        return desk.get(to(`/projects/:projectId/${resource}`, names));
      },
      print: asText,
    }),
    command({
      reads: openRecord({ id: id() }),
      usage: 'business create <resource>',
      about: 'Add a record',
      only: 'builder',
      options: BODY,
      // Kind and body are both checked before the post, so a mistake in either creates nothing.
      async run(input, desk) {
        const { records, names } = meantRecords(input, desk);
        const body = bodyFromInput(input);
        return asKept(await desk.post(to(`/projects/:projectId/${records}`, names), body), body);
      },
      print: (row) => `Added "${nameOf(row)}". Its id is ${row.id}.${leftOut(row)}`,
    }),
    command<unknown>({
      usage: 'business update <resource> [id]',
      about: 'Change the fields that the body names',
      only: 'builder',
      options: BODY,
      async run(input, desk) {
        const { resource, names } = meant(input, desk);
        const body = bodyFromInput(input);
        // The two single records are written with a put to their own address, without an id. The
        // other kinds are patched record by record.
        if (resource === 'business-config' || resource === 'business-settings')
          return asKept(await desk.put(to(`/projects/:projectId/${resource}`, names), body), body);
        if (!input.has('id')) throw misuse('It needs the id of the record.');
        // This works the resource out a second time, now with the check that there are many of it,
        // and adds the id.
        const one = meantRecord(input, desk);
        const path = to(`/projects/:projectId/${one.records}/:recordId`, one.names);
        return asKept(await desk.patch(path, body), body);
      },
      print: (record) => `Updated.${leftOut(record)}`,
    }),
    command<unknown>({
      usage: 'business delete <resource> <id>',
      about: 'Delete a record; it cannot be undone',
      only: 'builder',
      run(input, desk) {
        const { records, names } = meantRecord(input, desk);
        return desk.remove(to(`/projects/:projectId/${records}/:recordId`, names));
      },
      print: () => 'Deleted.',
    }),
    command<unknown>({
      usage: 'business action <resource> <id> <verb>',
      about: 'Have something done with a record, such as publishing a page',
      only: 'builder',
      options: BODY,
      run(input, desk) {
        const { records, names } = meantRecord(input, desk);
        // The verb is sent without a check here; the texts in RESOURCES tell which ones a kind
        // knows.
        const path = to(`/projects/:projectId/${records}/:recordId/:verb`, {
          ...names,
          verb: input.need('verb'),
        });
        // Most verbs need no fields, so without --body an empty object goes out. With one, as for
        // `assign`, it has to be a JSON object like everywhere else.
        return desk.post(path, input.has('body') ? bodyFromInput(input) : {});
      },
      print: () => 'Done.',
    }),
  ],
};
