/*
 * Describes the panels for sending an HTTP request and for answering one, as lists of fields that
 * `PanelForm` draws and writes back. Both take their headers field from one small builder and
 * their choices from option lists in the shape the select control expects. The request panel shows
 * its body field only for methods listed as having one.
 */
import type { SelectOption } from '@/src/components/kit';
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { type HeadersField, type NumberField, type PanelField, PanelForm } from './panel-form';

/**
 * For options whose stored value is also what a person reads.
 */
const own = (values: string[]): SelectOption[] => values.map((value) => ({ value, label: value }));

export const HTTP_METHODS = own(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']);
/**
 * Decides only whether the body field is drawn. A body entered under POST isn't cleared by
 * changing to GET.
 */
const WITH_BODY = ['POST', 'PUT', 'PATCH'];

/**
 * Codes are kept as text because select options are text; `numeric` on the field turns the chosen
 * one back into a number. The row for 404 gives the value "404" and the label "404 Not Found". The
 * `!` holds because each row has two parts, which the inferred `string[]` can't show.
 */
const RESPONSE_STATUS_CODES: SelectOption[] = [
  ['200', 'OK'],
  ['201', 'Created'],
  ['202', 'Accepted'],
  ['204', 'No Content'],
  ['400', 'Bad Request'],
  ['401', 'Unauthorized'],
  ['403', 'Forbidden'],
  ['404', 'Not Found'],
  ['409', 'Conflict'],
  ['422', 'Unprocessable Content'],
  ['500', 'Internal Server Error'],
].map(([value, words]) => ({ value: value!, label: `${value} ${words}` }));

/**
 * Without `none`, an empty list of headers shows no line of text.
 */
const headers = (none?: string): HeadersField => ({
  kind: 'headers',
  key: 'headers',
  label: 'Headers',
  none,
});

/**
 * The placeholder is only displayed. An empty field doesn't store 30000.
 */
export const TIMEOUT: NumberField = {
  kind: 'number',
  key: 'timeout',
  label: 'Timeout (ms)',
  placeholder: '30000',
  min: 0,
};

const HTTP_REQUEST: readonly PanelField[] = [
  {
    kind: 'row',
    key: 'request',
    columns: '7rem minmax(0, 1fr)',
    fields: [
      { kind: 'choice', key: 'method', label: 'Request', options: HTTP_METHODS, initial: 'GET' },
      {
        kind: 'text',
        key: 'url',
        label: 'URL',
        variables: true,
        placeholder: 'https://api.example.com/orders',
      },
    ],
  },
  headers('No headers'),
  {
    kind: 'text',
    key: 'body',
    label: 'Body',
    variables: true,
    multiline: true,
    placeholder: '{"key": "value"}',
    // A node without a stored method yields the text "undefined", which isn't in the list. The
    // body is then hidden, in keeping with the GET that the choice displays.
    when: ({ method }) => WITH_BODY.includes(String(method)),
  },
  TIMEOUT,
];
export const HttpRequestNodePanel = (props: NodePanelProps) => <PanelForm {...props} fields={HTTP_REQUEST} />;

const RESPOND: readonly PanelField[] = [
  {
    kind: 'choice',
    key: 'statusCode',
    label: 'Status Code',
    options: RESPONSE_STATUS_CODES,
    initial: '200',
    numeric: true,
  },
  {
    kind: 'choice',
    key: 'contentType',
    label: 'Content Type',
    options: own(['application/json', 'text/plain', 'text/html']),
    initial: 'application/json',
  },
  headers(),
  {
    kind: 'text',
    key: 'body',
    label: 'Response Body',
    variables: true,
    multiline: true,
    placeholder: '{"success": true, "data": {{$node["Process"].output}}}',
  },
];
export const RespondNodePanel = (props: NodePanelProps) => <PanelForm {...props} fields={RESPOND} />;
