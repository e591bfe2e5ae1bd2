/*
 * Looks into the project's database from the command line and runs SQL on it. No command opens a
 * database connection of its own: each makes one request through the desk, and its `print` lays
 * out the answer. `create` and `query` post, the others get. Rows from `rows` and `query` both end
 * in `recordTable`, though `query` first brings two possible shapes of answer down to one list.
 */
import { command, type Group } from '@/cli/command';
import { facts, recordTable, table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { Database, TableColumn, TableRows, TableSummary } from '@/common/records/database';
import { AnyRow, either, listIn, listOf, record, shaped } from '@/common/records/schema';
import { plural } from '@/common/text/title-case.pure';
import { inProject } from './project';

/** The rows that it returned: a list of them, or with what else there is to say. */
const QueryResult = either(
  listOf(AnyRow),
  shaped(record({ rows: listIn(AnyRow) }), ({ rows }) => rows),
);

export const db: Group = {
  name: 'db',
  about: "the project's PostgreSQL database: its tables, their rows, and SQL",
  guide: `All apps of the project share this database; their code finds it in \`DATABASE_URL\`. Here you look into it and try things.

\`brimlet db query\` takes any SQL, also to make and change tables. What changes data may wait for the owner, what drops a
table or a column always does. Long values are cut in the tables that are printed; \`--json\` gives them whole. Long
numbers, times and JSON come as text, exactly as they are stored.

The database's own clock is in UTC, and the owner sees times with a zone as clocks here show them. Write those with the zone
that is meant: \`'2026-12-24 19:30+01:00'\`.

The tables user, account, session and verification hold the accounts of the apps' users: \`brimlet help auth\`.`,
  commands: [
    command({
      usage: 'db create',
      about: 'Make sure that the project has its database',
      reads: Database,
      only: 'builder',
      // No name is sent: the project in the path alone tells which database is meant, and the name
      // that is printed comes from the answer.
      run: (_, desk) => desk.post(to('/projects/:projectId/databases', inProject(desk))),
      print: ({ name, status }) => `The database "${name}" is there${status ? ` (${status})` : ''}.`,
    }),
    command({
      usage: 'db tables',
      about: 'All tables, with how much is in them',
      reads: listOf(TableSummary),
      run: (_, desk) => desk.get(to('/projects/:projectId/db/tables', inProject(desk))),
      // A count that is null or left out is printed as 0, so that `plural` gets a number.
      print: (tables) =>
        table(
          tables.map(({ table_name, row_count, column_count, table_size }) => [
            table_name,
            plural(row_count ?? 0, 'row'),
            plural(column_count ?? 0, 'column'),
            table_size,
          ]),
          'There are no tables yet.',
        ),
    }),
    command({
      usage: 'db columns <table>',
      about: 'What a table is made of',
      reads: listOf(TableColumn),
      run: (input, desk) =>
        desk.get(
          to('/projects/:projectId/db/tables/:table/columns', {
            ...inProject(desk),
            table: input.need('table'),
          }),
        ),
      // `is_nullable` is a word, not a boolean, so it is compared with `NO`; a mere test for truth
      // would take `YES` and `NO` alike. A column that may be null gets an empty cell, which keeps
      // the defaults in the fourth column.
      print: (columns) =>
        table(
          columns.map(({ column_name, data_type, is_nullable, column_default }) => [
            column_name,
            data_type,
            is_nullable === 'NO' ? 'not null' : '',
            column_default ? `default ${column_default}` : '',
          ]),
          'It has no columns.',
        ),
    }),
    command({
      usage: 'db rows <table>',
      about: 'Rows of a table, 50 at a time',
      reads: TableRows,
      options: {
        '--limit <number>': 'how many, 500 at most',
        '--offset <number>': 'how many to leave out before them',
        '--sort <column>': 'ordered by this column',
        '--desc': 'the highest first',
      },
      // The numbers stay text, and without `--limit` 50 is sent, so `--offset 50` gives the second
      // page. The upper bound named in the options isn't applied here. `direction` is set only by
      // `--desc`; otherwise the order is left to whoever answers.
      run: (input, desk) =>
        desk.get(
          to('/projects/:projectId/db/tables/:table/records', {
            ...inProject(desk),
            table: input.need('table'),
          }),
          {
            limit: input.text('limit') ?? '50',
            offset: input.text('offset'),
            sort: input.text('sort'),
            direction: input.has('desc') ? 'desc' : undefined,
          },
        ),
      // `total` is printed apart from the rows because a page can be shorter than the table: of
      // 120 rows, the first page shows 50.
      print: ({ rows, total }) =>
        `${recordTable(rows, 'No rows here.')}\n\n${facts({ 'rows in all': total })}`,
    }),
    command({
      reads: QueryResult,
      usage: 'db query <sql...>',
      about: 'Run SQL; quote it as one argument',
      run: (input, desk) =>
        desk.post(to('/projects/:projectId/db/query', inProject(desk)), { query: input.need('sql') }),
      print(rows) {
        // A list of empty objects is read as a count, one object for each row that was changed:
        // `[{}, {}, {}]` prints `3 row(s) affected.` The length has to be checked too, since
        // `every` is true for an empty list, which would then be reported as 0 rows affected.
        const isCount = rows.length > 0 && rows.every((row) => Object.keys(row).length === 0);
        return isCount ? `${rows.length} row(s) affected.` : recordTable(rows, 'Done. It returned no rows.');
      },
    }),
  ],
};
