/** One card of every kind that an agent can show inside a task, with what it asks. */

const option = (id: string, label: string, description: string) => ({ id, label, description });

export const CARDS: Record<string, Record<string, unknown>> = {
  report: {
    title: 'Example: sales this week',
    description: 'Orders of the last seven days.',
    sections: [
      {
        type: 'metrics',
        columns: 3,
        metrics: [
          { label: 'Orders', value: 42, trend: 'up', trend_value: '+8 %', status: 'success' },
          { label: 'Revenue', value: 1840, unit: 'EUR' },
          { label: 'Returns', value: 3, status: 'warning' },
        ],
      },
      {
        type: 'table',
        title: 'Best sellers',
        headers: [
          { key: 'name', label: 'Product' },
          { key: 'units', label: 'Units', align: 'right' },
        ],
        rows: [
          { id: '1', cells: { name: 'Blue cup', units: 17 } },
          { id: '2', cells: { name: 'Tea pot', units: 9 } },
        ],
      },
    ],
    wait_for_action: true,
    actions: [{ id: 'export', label: 'Export as a sheet' }],
  },
  choice: {
    title: 'Example: which address should be used?',
    selection_mode: 'single',
    choices: [
      option('home', 'Home', 'Where the last parcel went'),
      { ...option('office', 'Office', 'Open until 18:00'), badge: 'Faster', badge_color: 'green' },
    ],
    allow_custom: true,
  },
  command: {
    title: 'Example: run the tests',
    commands: [{ command: 'npm test', label: 'Runs every test of the app' }],
    allow_edit: true,
    working_directory: '~/brimlet/example',
    estimated_duration: '1 min',
  },
  requirements: {
    title: 'Example: what the app needs',
    overall_status: 'issues_found',
    requirements: [
      { id: 'node', name: 'Node.js', status: 'installed', current_version: '20.19', category: 'Runtimes' },
      { id: 'ffmpeg', name: 'FFmpeg', status: 'missing', auto_installable: true, category: 'Tools' },
    ],
  },
  form: {
    title: 'Example: details of the event',
    fields: [
      { name: 'name', label: 'Name', type: 'text', required: true, placeholder: 'Summer party' },
      { name: 'day', label: 'Day', type: 'date' },
      {
        name: 'size',
        label: 'Guests',
        type: 'select',
        options: [
          { value: 'small', label: 'Up to 20' },
          { value: 'large', label: 'More than 20' },
        ],
      },
    ],
    submit_label: 'Save',
  },
  secret_input: {
    title: 'Example: a key for the map',
    service_name: 'Example Maps',
    key_name: 'MAPS_KEY',
    instructions: [{ text: 'Open the settings of your account.' }, { text: 'Copy the key.' }],
    save_location: { type: 'local', path: '.env.local' },
    is_optional: true,
  },
  display: {
    title: 'Example: what was found',
    variant: 'tip',
    sections: [
      { type: 'text', content: 'Two invoices are **overdue**.' },
      { type: 'key_value', pairs: [{ key: 'Oldest', value: '12 days' }] },
      { type: 'callout', variant: 'warning', text: 'A reminder was never sent.' },
    ],
  },
  comparison: {
    title: 'Example: two layouts',
    select_mode: 'single',
    items: [
      { id: 'list', label: 'List', pros: ['Quick to read'], cons: ['No pictures'] },
      { id: 'grid', label: 'Grid', badge: 'Suggested', pros: ['Shows pictures'], cons: ['Needs space'] },
    ],
    features: [{ name: 'Works on phones', values: { list: true, grid: true } }],
  },
  progress: {
    title: 'Example: bringing the data over',
    show_duration: true,
    wait_for_action: true,
    allow_retry_failed: true,
    stages: [
      { id: 'read', name: 'Read', status: 'completed', duration_ms: 4200 },
      { id: 'check', name: 'Check', status: 'failed', error: 'Row 12 has no date.' },
      { id: 'write', name: 'Write', status: 'pending' },
    ],
  },
  file_changes: {
    title: 'Example: tidy the folder',
    base_path: '~/Downloads',
    operations: [
      {
        id: '1',
        action: 'move',
        path: 'invoice.pdf',
        new_path: 'Invoices/invoice.pdf',
        size: '84 kB',
        selectable: true,
      },
      { id: '2', action: 'delete', path: 'setup (1).dmg', size: '120 MB', selectable: true, selected: false },
    ],
  },
};

const yes = { type: 'submit', value: 'yes', label: 'Go on' };
const no = { type: 'submit', value: 'no', label: 'Stop', style: 'destructive' };
const actions = { primary_action: yes, secondary_actions: [no] };

/** The options of one question of every kind. */
export const QUESTIONS: Record<string, { message: string; options?: unknown }> = {
  approval: { message: 'May the letter be sent to 40 people?' },
  input: { message: 'What should the report be called?' },
  choice: {
    message: 'Which language should the text be in?',
    options: [option('en', 'English', ''), option('th', 'Thai', '')],
  },
  file_upload: { message: 'Please add the logo.' },
  confirmation: { message: 'The old version will be replaced.' },
  information: { message: 'The backup is finished.' },
  auth: {
    message: 'Sign in to the shop, then go on.',
    options: { open_url_label: 'Open the shop', ...actions },
  },
  decision: {
    message: 'Which picture should stand on top?',
    options: { choices: [option('a', 'The shop', ''), option('b', 'The team', '')], ...actions },
  },
  verification: {
    message: 'Is this post ready?',
    options: {
      warning: { level: 'medium', message: 'Everybody will see it.' },
      destination: { platform: 'Example network', audience: 'Public' },
      content_preview: { type: 'rich_text', format: 'plain', body: 'We open on Monday!', attachments: [] },
      ...actions,
    },
  },
  sensitive: {
    message: 'A payment needs you.',
    options: {
      what_to_do: 'Check the amount and pay.',
      task_summary: { label: 'Payment', details: [{ key: 'Amount', value: '120 EUR' }] },
      ...actions,
    },
  },
  error: {
    message: 'The page did not load.',
    options: {
      error_details: { http_status: 503, error_type: 'Unavailable' },
      suggestion: 'Try again later.',
      ...actions,
    },
  },
  info: {
    message: 'All done.',
    options: { result_summary: { stats: [{ label: 'Pages read', value: 12 }] } },
  },
};
