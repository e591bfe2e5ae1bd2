import type { IncomingMessage, ServerResponse } from 'node:http';
import {
  COLUMN_TYPES,
  IDENTIFIER,
  mayChangeData,
  mayDropData,
  PROTECTED_TABLES,
} from '@/common/apps/project-database.pure';
import { cutInside } from '@/common/bridge/request-description.pure';
import { isRecord } from '@/common/daemon/json.pure';
import { visibleText } from '@/common/text/visible-text.pure';
import { type GateQuestion, passGate } from '@/quarn/daemon/server/approvals';
import { readFields } from '@/quarn/daemon/server/read-body';
import { pickQuery, refuseUnreadableBody, relay } from '@/quarn/daemon/server/relay';
import { sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { placeOf } from './question-place';

/** The database that all apps of a project share. What can't be taken back waits for the owner. */
export const handleCloud: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  // For `projects/p1/db/tables/orders/record/7`, `rest` is `tables`, `orders`, `record`, `7`.
  const [family, projectId, area, ...rest] = segments;
  if (family !== 'projects' || !projectId || area !== 'db') return false;
  const [, table, , row] = rest;
  const verb = `${method} ${rest.map((part, index) => (index % 2 ? '*' : part)).join('/')}`;
  // The project and the place come after the spread, so a question can't set its own. When this
  // gives false the cases send nothing, and so count on the gate to have answered.
  const ask = (about: GateQuestion) =>
    passGate(context, { ...about, projectId, where: placeOf(context, projectId) });

  switch (verb) {
    case 'GET tables':
    case 'GET tables/*/columns':
    case 'GET tables/*/records':
    case 'POST tables/*/record':
    case 'PATCH tables/*/record/*':
      return relay(context, {
        query: pickQuery(query, 'limit', 'offset', 'sort', 'direction'),
      });
    case 'POST tables':
      if (await refuseTable(request, response)) return true;
      return relay(context);
    case 'DELETE tables/*': {
      // This comes before the question, so the owner isn't asked to allow what is refused anyway.
      if (isProtected(table)) {
        const message = `The table "${table}" holds the accounts of your apps' users and can't be deleted.`;
        sendError(response, 'bad_request', message, 403);
        return true;
      }
      const summary = `Delete the table "${table}" and everything in it`;
      if (!(await ask({ action: 'db.delete', summary }))) return true;
      return relay(context);
    }
    case 'DELETE tables/*/record/*': {
      const summary = `Delete a row of the table "${table}"`;
      if (!(await ask({ action: 'db.query.destructive', summary, details: { row } }))) return true;
      return relay(context);
    }
    case 'POST query': {
      if (await refuseUnreadableBody({ request, response })) return true;
      const { query: sql } = await readFields(request);
      if (typeof sql !== 'string' || !sql.trim()) {
        sendError(response, 'bad_request', 'Write the SQL to run into `query`.');
        return true;
      }
      // This shortened text is for the question alone. The checks and the relay take `sql` as it
      // came, so a cut can't hide a part from them.
      const whole = `\n${cutInside(visibleText(sql))}`;
      // An agent may change rows by itself, but never delete a table, in whatever words.
      const question: GateQuestion = mayDropData(sql)
        ? { action: 'db.delete', summary: `Run a query that may delete tables of this project${whole}` }
        : {
            action: 'db.query.destructive',
            summary: `Run a query that may change or remove data of this project${whole}`,
          };
      // `mayDropData` above chooses the action and the words, while `mayChangeData` decides
      // whether there is a question at all.
      if (mayChangeData(sql) && !(await ask(question))) return true;
      // The body is built anew from the string that was checked; other fields of the request stay
      // behind.
      return relay(context, { body: { query: sql } });
    }
    default: {
      const repair = method === 'POST' && rest.length === 1 ? REPAIRS[rest[0] ?? ''] : undefined;
      if (!repair) return false;
      return (await ask(repair)) ? relay(context, { body: {} }) : true;
    }
  }
};

/** What each way to mend the apps' connection does to them. */
const REPAIRS: Partial<Record<string, GateQuestion>> = {
  'repair-connection': {
    action: 'db.credential.rotate',
    summary: "Set the database address of this project's apps again and publish those that are online anew",
  },
  'refresh-credential': {
    action: 'db.credential.rotate',
    summary: "Replace the credential with which this project's apps reach their database",
  },
  'reset-password': {
    action: 'db.password.reset',
    summary: 'Reset the database password; whatever uses the old one loses its connection',
  },
};

/**
 * Case doesn't count, which holds as long as the list itself is in lower case.
 */
const isProtected = (table: unknown) => PROTECTED_TABLES.includes(String(table).toLowerCase());

/** Answers and gives true when a new table can't be what was meant. */
async function refuseTable(request: IncomingMessage, response: ServerResponse): Promise<boolean> {
  if (await refuseUnreadableBody({ request, response })) return true;
  const message = tableProblem(await readFields(request));
  if (message) sendError(response, 'bad_request', message);
  return message !== undefined;
}

/**
 * Gives the first problem found, or undefined when the table can be made. The name comes before
 * the columns, and they are checked in their order.
 */
function tableProblem({ name, columns }: Record<string, unknown>): string | undefined {
  const isName = (value: unknown) => typeof value === 'string' && IDENTIFIER.test(value);
  const rule = 'Start with a letter or "_" and use letters, digits and "_" only.';
  if (!isName(name)) return `A table can't be named "${name ?? ''}". ${rule}`;
  if (isProtected(name))
    return `The name "${name}" is kept for the accounts of your apps' users. Choose another.`;
  if (!Array.isArray(columns) || columns.length === 0) return 'A table needs at least one column.';
  const taken = new Set<string>();
  for (const column of columns) {
    // A column that is no record counts as one without a name, so `null` gets the answer about
    // names instead of throwing here.
    const { name: own, type } = isRecord(column) ? column : {};
    if (!isName(own)) return `A column can't be named "${own ?? ''}". ${rule}`;
    // `Price` after `price` is refused as well, since both are kept in lower case.
    if (taken.has(String(own).toLowerCase())) return `Two columns are named "${own}". Rename one of them.`;
    taken.add(String(own).toLowerCase());
    // `hasOwn` keeps inherited names such as `constructor` from passing as a type.
    if (!Object.hasOwn(COLUMN_TYPES, String(type))) {
      return `The column "${own}" needs one of these types: ${Object.keys(COLUMN_TYPES).join(', ')}.`;
    }
  }
  return undefined;
}
