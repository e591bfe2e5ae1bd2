/*
 * Passes requests about a project's database on to the cloud, and holds back those that could
 * destroy something until the owner agrees. Plain reads and single inserts or updates of rows go
 * straight through. Deletions, changing queries and repairs of the connection first go through
 * `ask`, and nothing is relayed when it answers false. New tables are checked here beforehand, so
 * a bad definition gets a readable reason instead of a database error.
 */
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
import { relay, relayed, sentFields } from '@/quarn/daemon/server/relay';
import { Refusal } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Answer, Call } from '@/quarn/daemon/server/types';
import { followRedeployed } from '@/quarn/daemon/shipping/deploy-poller';
import { renewDatabaseLogin } from './app-env';
import { placeOfQuestion } from './question-place';

/**
 * The query parameters with which a caller pages through and sorts a list.
 */
const PAGE = ['limit', 'offset', 'sort', 'direction'];

/** The database that all apps of a project share. What can't be taken back waits for the owner. */
export const databaseRoutes = routes({
  'GET /projects/:projectId/db/tables': relayed(...PAGE),
  'POST /projects/:projectId/db/tables': createTable,
  'DELETE /projects/:projectId/db/tables/:table': deleteTable,
  'GET /projects/:projectId/db/tables/:table/columns': relayed(...PAGE),
  'GET /projects/:projectId/db/tables/:table/records': relayed(...PAGE),
  'POST /projects/:projectId/db/tables/:table/record': relayed(...PAGE),
  'PATCH /projects/:projectId/db/tables/:table/record/:row': relayed(...PAGE),
  'DELETE /projects/:projectId/db/tables/:table/record/:row': deleteRow,
  'POST /projects/:projectId/db/query': runQuery,

  'POST /projects/:projectId/db/repair-connection': mending({
    action: 'db.credential.rotate',
    summary: "Set the database address of this project's apps again and publish those that are online anew",
  }),
  'POST /projects/:projectId/db/refresh-credential': mending({
    action: 'db.credential.rotate',
    summary: "Replace the credential with which this project's apps reach their database",
  }),
  'POST /projects/:projectId/db/reset-password': mending({
    action: 'db.password.reset',
    summary: 'Reset the database password; whatever uses the old one loses its connection',
  }),
});

/**
 * Only the project id is required, so calls of all routes below that ask can be handed over,
 * whatever else their paths name.
 */
type Asker = Call<'projectId'>;

function ask(call: Asker, question: GateQuestion): Promise<boolean> {
  const { projectId } = call;
  // Project and place come after the question's own fields and so override them: the question is
  // always about the project in the path.
  return passGate(call, { ...question, projectId, where: placeOfQuestion(call, projectId) });
}

/** A way to mend the apps' connection, once the owner allows what it does to them. */
function mending(question: GateQuestion): Answer<'projectId'> {
  // One answer is built per route, and the question is fixed when the routes are set up. The
  // caller can't influence what the owner reads.
  return async (call) => {
    if (!(await ask(call, question))) return;
    // An empty body, so whatever the caller sent along goes no further.
    await relay(call, { body: {} });
    // Only after the cloud has been asked: before that there are no redeployed apps to follow and
    // no new login to fetch. The two don't depend on each other and run side by side.
    await Promise.all([followRedeployed(call.daemon, call.projectId), renewDatabaseLogin(call)]);
  };
}

async function createTable(call: Call<'POST /projects/:projectId/db/tables'>): Promise<void> {
  const fields = await sentFields(call);
  const problem = tableProblem(fields);
  if (problem) throw new Refusal(problem);
  // The call is relayed as it came; the check only reads the fields and changes none.
  await relay(call);
}

async function deleteTable(call: Call<'projectId' | 'table'>): Promise<void> {
  const { table } = call;
  // Refused before the owner is asked, so consent can't lift this rule.
  if (isProtected(table)) {
    throw new Refusal(
      `The table "${table}" holds the accounts of your apps' users and can't be deleted.`,
      403,
    );
  }
  const summary = `Delete the table "${table}" and everything in it`;
  if (await ask(call, { action: 'db.delete', summary })) await relay(call);
}

async function deleteRow(call: Call<'projectId' | 'table' | 'row'>): Promise<void> {
  const { table, row } = call;
  const summary = `Delete a row of the table "${table}"`;
  // The row's id goes into `details`, which keeps the summary the same for all rows of a table.
  if (await ask(call, { action: 'db.query.destructive', summary, details: { id: row } })) await relay(call);
}

async function runQuery(call: Call<'POST /projects/:projectId/db/query'>): Promise<void> {
  const fields = await sentFields(call);
  const { query: sql } = fields;
  if (typeof sql !== 'string' || !sql.trim()) throw new Refusal('Write the SQL to run into `query`.');
  // This text is for the owner's eyes only: made visible and shortened. The checks below judge the
  // full `sql`, and that is also what runs, so a part cut from the display still counts.
  const whole = `\n${cutInside(visibleText(sql))}`;
  // An agent may change rows by itself, but never delete a table, in whatever words.
  const question: GateQuestion = mayDropData(sql)
    ? { action: 'db.delete', summary: `Run a query that may delete tables of this project${whole}` }
    : {
        action: 'db.query.destructive',
        summary: `Run a query that may change or remove data of this project${whole}`,
      };
  // A query that changes nothing runs without a question, since `||` stops at the first half. It
  // follows that whatever `mayDropData` recognises must be recognised by `mayChangeData` too, or
  // the stricter question would never be asked. Only `query` is passed on, not other fields that
  // were sent.
  if (!mayChangeData(sql) || (await ask(call, question))) await relay(call, { body: { query: sql } });
}

/**
 * Compares in lower case, so entries of `PROTECTED_TABLES` must be written in lower case to match.
 */
const isProtected = (table: unknown) => PROTECTED_TABLES.includes(String(table).toLowerCase());

/** Why a new table can't be what was meant. */
function tableProblem({ name, columns }: Record<string, unknown>): string | undefined {
  // The type is checked first because a regular expression turns its input into text: null would
  // become "null" and pass as a name.
  const isName = (value: unknown) => typeof value === 'string' && IDENTIFIER.test(value);
  const rule = 'Start with a letter or "_" and use letters, digits and "_" only.';
  if (!isName(name)) return `A table can't be named "${name ?? ''}". ${rule}`;
  // Checked after the form of the name, so `name` is known to be text here.
  if (isProtected(name))
    return `The name "${name}" is kept for the accounts of your apps' users. Choose another.`;
  if (!Array.isArray(columns) || columns.length === 0) return 'A table needs at least one column.';
  // Holds the names in lower case: `Id` and `id` count as the same column.
  const taken = new Set<string>();
  for (const column of columns) {
    // An entry that is no object becomes an empty one, so it fails at the name check below instead
    // of throwing.
    const { name: own, type } = isRecord(column) ? column : {};
    if (!isName(own)) return `A column can't be named "${own ?? ''}". ${rule}`;
    if (taken.has(String(own).toLowerCase())) return `Two columns are named "${own}". Rename one of them.`;
    taken.add(String(own).toLowerCase());
    // `hasOwn` looks only at the listed types; with `in`, a word like "constructor" would be found
    // on the prototype and accepted. A missing type becomes "undefined" and is refused too.
    if (!Object.hasOwn(COLUMN_TYPES, String(type))) {
      return `The column "${own}" needs one of these types: ${Object.keys(COLUMN_TYPES).join(', ')}.`;
    }
  }
  // No problem found. Only the first one is ever reported, in the order name, columns, then column
  // by column.
  return undefined;
}
