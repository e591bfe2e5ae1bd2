/*
 * Describes the form of a PostgreSQL step as a list of fields and leaves the drawing to
 * `PanelForm`. The chosen operation decides which fields apply: SELECT has columns, conditions,
 * limit, offset and order, INSERT has data, UPDATE has conditions and data, DELETE has conditions.
 * Note, operation, table and raw query carry no condition.
 */
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { type PanelField, PanelForm } from './panel-form';

const POSTGRES_OPERATIONS = ['SELECT', 'INSERT', 'UPDATE', 'DELETE'];

/**
 * `||` lets an empty text count as SELECT too, in step with the `initial` of the choice below.
 */
const operation = ({ operation: chosen }: Record<string, unknown>) => String(chosen || 'SELECT');
/**
 * Compares exactly: with a stored 'select' none of the fields that depend on an operation would
 * apply.
 */
const only = (of: string) => (parameters: Record<string, unknown>) => operation(parameters) === of;

/**
 * INSERT and UPDATE each have their own label for the same `data` parameter, so what was written
 * for one is there for the other.
 */
const data = (label: string, of: string): PanelField => ({
  kind: 'json',
  key: 'data',
  label,
  variables: true,
  multiline: true,
  placeholder: '{"name": "Ada", "email": "ada@example.com"}',
  when: only(of),
});

/**
 * One `where` parameter for three operations, apart only in the hint, which tells what happens to
 * the table when no conditions are given.
 */
const where = (hint: string | undefined, of: string): PanelField => ({
  kind: 'json',
  key: 'where',
  label: 'Where Conditions',
  hint,
  variables: true,
  multiline: true,
  placeholder: '{"id": 1}',
  when: only(of),
});

/**
 * `where` and `data` occur several times under one key. That works because their `when` conditions
 * exclude each other: for one operation a key applies at most once. Another entry with a used key
 * needs such a condition too.
 */
const POSTGRES: readonly PanelField[] = [
  {
    kind: 'note',
    key: 'note',
    text: 'Runs a PostgreSQL operation against DATABASE_URL. Use raw SQL for complex queries, or the fields below for simple table operations.',
  },
  {
    kind: 'row',
    key: 'target',
    columns: '8rem minmax(0, 1fr)',
    fields: [
      {
        kind: 'choice',
        key: 'operation',
        label: 'Operation',
        options: POSTGRES_OPERATIONS.map((value) => ({ value, label: value })),
        initial: 'SELECT',
      },
      { kind: 'text', key: 'table', label: 'Table', placeholder: 'users', mono: true },
    ],
  },
  {
    kind: 'text',
    key: 'query',
    label: 'Raw SQL Query (optional)',
    variables: true,
    multiline: true,
    placeholder: 'SELECT * FROM users WHERE id = $1',
    hint: 'When set, this overrides the operation/table fields below. Use $1, $2, etc. for parameters: they are the entries of the list that the step before puts out. Inserted variables are sent as values too.',
  },
  {
    kind: 'json',
    key: 'columns',
    label: 'Columns',
    placeholder: '["id", "name", "email"]',
    hint: 'Defaults to all columns if empty.',
    when: only('SELECT'),
  },
  where(undefined, 'SELECT'),
  where('Without conditions, every row of the table is changed.', 'UPDATE'),
  where('Without conditions, every row of the table is deleted.', 'DELETE'),
  data('Data to Insert', 'INSERT'),
  data('Data to Update', 'UPDATE'),
  {
    kind: 'row',
    key: 'window',
    columns: '1fr 1fr',
    fields: [
      { kind: 'number', key: 'limit', label: 'Limit', placeholder: '10', min: 0 },
      { kind: 'number', key: 'offset', label: 'Offset', placeholder: '0', min: 0 },
    ],
    when: only('SELECT'),
  },
  {
    kind: 'json',
    key: 'orderBy',
    label: 'Order By',
    placeholder: '{"created_at": "DESC"}',
    when: only('SELECT'),
  },
];
export const PostgresNodePanel = (props: NodePanelProps) => <PanelForm {...props} fields={POSTGRES} />;
