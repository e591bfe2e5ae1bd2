/*
 * Builds the list of workflow steps from two sources: steps written out by hand, and one step for
 * each connectable toolkit. Both go through `own`, which gives them the same form; the toolkit
 * steps then get another provider. The list is put together once, when the module loads, and
 * `findNodeType` searches it by exact name.
 */
import { TOOLKITS } from './toolkits';

/** The kinds of steps a workflow can hold. */
export interface CatalogNodeType {
  id: string;
  name: string;
  display_name: string;
  description: string;
  category: string;
  provider: string;
  output_schema: Record<string, unknown> | null;
  deprecated: boolean;
}

/**
 * Turns the short form into full entries: `{ status: 'number' }` becomes `{ status: { type:
 * 'number', required: true, description: '' } }`. Each field counts as required.
 */
const schema = (fields: Record<string, string>) =>
  Object.fromEntries(
    Object.entries(fields).map(([name, type]) => [name, { type, required: true, description: '' }]),
  );

/**
 * Uses the name as the id too. Without `output` the schema is null, which is different from an
 * empty one: nothing is stated about what the step returns.
 */
const own = (
  name: string,
  display_name: string,
  category: string,
  description: string,
  output: Record<string, string> | null = null,
): CatalogNodeType => ({
  id: name,
  name,
  display_name,
  description,
  category,
  provider: 'brimlet',
  output_schema: output && schema(output),
  deprecated: false,
});

/**
 * Names that lowercasing the slug would not give: `GOOGLESHEETS` would become `googlesheets`, not
 * `google_sheet`. Slugs not listed, such as `GOOGLE_CLASSROOM`, are simply lowercased.
 */
const TOOLKIT_NAMES: Record<string, string> = {
  GOOGLESHEETS: 'google_sheet',
  GOOGLEDRIVE: 'google_drive',
  GOOGLEDOCS: 'google_docs',
  GOOGLESLIDES: 'google_slides',
  GOOGLECALENDAR: 'google_calendar',
  GOOGLEMEET: 'google_meet',
};

export const NODE_TYPES: CatalogNodeType[] = [
  own('schedule', 'Schedule', 'trigger', 'Starts the workflow at set times.'),
  own('webhook', 'Webhook', 'trigger', 'Starts the workflow when its address is called.', {
    body: 'object',
    query: 'object',
  }),
  own('ai_agent', 'AI agent', 'ai', 'Gives a model instructions and lets it work.'),
  own('ai_core', 'AI core', 'ai', 'Sends messages to a chat model.'),
  own('image_model', 'Image model', 'ai', 'Makes a picture from a description.'),
  own('http_request', 'HTTP request', 'core', 'Calls an address on the web.', {
    status: 'number',
    headers: 'object',
    body: 'object',
  }),
  own('condition', 'Condition', 'logic', 'Goes one way or the other.'),
  own('switch', 'Switch', 'logic', 'Takes the first way whose rule fits.'),
  own('mapping', 'Mapping', 'data', 'Puts values into the fields of a new record.'),
  own('code_javascript', 'JavaScript', 'code', 'Runs your own JavaScript.'),
  own('code_python', 'Python', 'code', 'Runs your own Python.'),
  own('postgres', 'PostgreSQL', 'data', "Reads and writes the project's database."),
  own('respond', 'Respond', 'core', 'Answers the call that started the workflow.'),
  ...TOOLKITS.map((toolkit) => {
    const name = TOOLKIT_NAMES[toolkit.slug] ?? toolkit.slug.toLowerCase();
    // A toolkit is described by its first action alone, so reordering a toolkit's actions changes
    // the text of its step.
    const does = toolkit.actions[0]?.description ?? '';
    // `provider` has to follow the spread, or the value set by `own` would stay.
    return { ...own(name, toolkit.name, 'integration', does), provider: 'composio' };
  }),
];

export const findNodeType = (name: string) =>
  NODE_TYPES.find((type) => type.name === name || type.id === name);
