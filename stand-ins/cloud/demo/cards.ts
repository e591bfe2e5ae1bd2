/** One card of every kind that an agent can show inside a task, with what it asks. */

const option = (id: string, label: string, description: string) => ({ id, label, description });

export const CARDS: Record<string, Record<string, unknown>> = {
  report: {
    title: 'Example: sales this week',
    description: 'Orders of the last seven days, compared with the week **before**.',
    sections: [
      {
        type: 'metrics',
        columns: 3,
        metrics: [
          { label: 'Orders', value: 42, trend: 'up', trend_value: '+8 %', status: 'success' },
          { label: 'Revenue', value: '1,840', unit: 'EUR', trend: 'down', trend_value: '-2 %' },
          { label: 'Returns', value: 3, status: 'warning', trend: 'same', trend_value: 'as before' },
        ],
      },
      {
        type: 'table',
        title: 'Best sellers',
        searchable: true,
        sortable: true,
        max_visible_rows: 3,
        headers: [
          { key: 'name', label: 'Product' },
          { key: 'stock', label: 'Stock' },
          { key: 'page', label: 'Page', sortable: false },
          { key: 'units', label: 'Units', align: 'right' },
        ],
        rows: [
          ['Blue cup', 'In stock', 'green', 17],
          ['Tea pot', 'Low', 'amber', 9],
          ['Plate', 'Sold out', 'red', 8],
          ['Bowl', 'In stock', 'green', 5],
        ].map(([name, value, color, units], index) => ({
          id: String(index),
          status: color === 'red' ? 'error' : undefined,
          cells: {
            name,
            units,
            stock: { type: 'badge', value, color },
            page: { type: 'link', url: 'https://example.com/', label: 'Open' },
          },
        })),
      },
      {
        type: 'list',
        title: 'Worth knowing',
        items: [
          { text: 'The plate is sold out', status: 'error', detail: 'since Tuesday' },
          { text: 'Two new reviews', children: [{ text: 'Both with five stars', status: 'success' }] },
        ],
      },
      {
        type: 'code',
        title: 'How it was counted',
        filename: 'orders.sql',
        line_numbers: true,
        highlights: [2],
        code: "select product, sum(units)\nfrom orders where status = 'paid'\ngroup by product;",
      },
    ],
    wait_for_action: true,
    actions: [
      { id: 'export', label: 'Export as a sheet' },
      { id: 'remind', label: 'Order more plates', variant: 'secondary' },
    ],
  },
  choice: {
    title: 'Example: which address should be used?',
    description: 'Choose one, or write another.',
    selection_mode: 'single',
    min_selections: 0,
    choices: [
      option('home', 'Home', 'Where the last parcel went'),
      { ...option('office', 'Office', 'Open until 18:00'), badge: 'Faster', badge_color: 'green' },
      { ...option('shop', 'Shop', ''), disabled: true, disabled_reason: 'Closed this week' },
    ],
    allow_custom: true,
  },
  command: {
    title: 'Example: run the tests',
    description: 'Both commands stay inside the folder of the app.',
    commands: [
      { command: 'npm ci', label: 'Install what the app needs' },
      { command: 'npm test -- --reporter=dot', label: 'Run every test of the app' },
    ],
    allow_edit: true,
    working_directory: '~/brimlet/example',
    estimated_duration: '1 min',
    rollback_command: 'git checkout .',
  },
  requirements: {
    title: 'Example: what the app needs',
    overall_status: 'issues_found',
    requirements: [
      { id: 'node', name: 'Node.js', status: 'installed', current_version: '20.19', category: 'Runtimes' },
      {
        id: 'ffmpeg',
        name: 'FFmpeg',
        status: 'missing',
        description: 'Cuts the videos of the shop.',
        auto_installable: true,
        category: 'Tools',
      },
      {
        id: 'git',
        name: 'Git',
        status: 'outdated',
        required_version: '2.40',
        current_version: '2.31',
        auto_installable: true,
        category: 'Tools',
      },
      {
        id: 'fonts',
        name: 'Brand fonts',
        status: 'missing',
        install_url: 'https://example.com/',
        category: 'Tools',
      },
    ],
  },
  form: {
    title: 'Example: details of the event',
    description: 'They appear on the invitation.',
    layout: 'grid',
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
      {
        name: 'hall',
        label: 'Which hall?',
        type: 'radio',
        options: [
          { value: 'north', label: 'North' },
          { value: 'south', label: 'South' },
        ],
        conditions: [{ field: 'size', operator: 'equals', value: 'large' }],
      },
      { name: 'budget', label: 'Budget in EUR', type: 'slider', min: 100, max: 2000, step: 100 },
      {
        name: 'food',
        label: 'Food',
        type: 'multi_select',
        options: [
          { value: 'soup', label: 'Soup' },
          { value: 'cake', label: 'Cake' },
        ],
      },
      { name: 'door', label: 'Door code', type: 'password', helper_text: 'Only the agent learns it.' },
      { name: 'remind', label: 'Remind everybody a day before', type: 'toggle', default_value: true },
    ],
    submit_label: 'Save',
    allow_resubmit: true,
  },
  secret_input: {
    title: 'Example: a key for the map',
    description: 'The shop shows where it is.',
    service_name: 'Example Maps',
    key_name: 'MAPS_KEY',
    instructions: [
      { text: 'Open the settings of your account.', url: 'https://example.com/' },
      { text: 'Copy the key.' },
    ],
    existing_value_hint: 'ab••••••9f',
    save_location: { type: 'local', path: '.env.local' },
    validation: {
      pattern: '^\\S{8,}$',
      error_message: 'A key has eight characters or more, and no spaces.',
    },
    is_optional: true,
  },
  display: {
    title: 'Example: what was found',
    variant: 'tip',
    collapsible: true,
    sections: [
      { type: 'text', content: 'Two invoices are **overdue**. Both are in `~/Invoices/July`.' },
      { type: 'key_value', pairs: [{ key: 'Oldest', value: '12 days' }] },
      { type: 'callout', variant: 'warning', text: 'A reminder was never sent.' },
      {
        type: 'link_list',
        links: [{ url: 'https://example.com/', label: 'The shop', description: 'Where they came from' }],
      },
    ],
    footer: 'Found in 48 files.',
  },
  comparison: {
    title: 'Example: two layouts',
    description: 'Which one should the shop open with?',
    select_mode: 'single',
    items: [
      {
        id: 'list',
        label: 'List',
        description: 'One product a line.',
        pros: ['Quick to read'],
        cons: ['No pictures'],
      },
      {
        id: 'grid',
        label: 'Grid',
        badge: 'Suggested',
        description: 'Pictures side by side.',
        pros: ['Shows pictures'],
        cons: ['Needs space'],
      },
    ],
    features: [
      { name: 'Works on phones', values: { list: true, grid: true } },
      { name: 'Products on a page', values: { list: 20, grid: 12 } },
      { name: 'Pictures', values: { list: false, grid: true } },
    ],
  },
  progress: {
    title: 'Example: bringing the data over',
    show_duration: true,
    wait_for_action: true,
    allow_retry_failed: true,
    stages: [
      {
        id: 'read',
        name: 'Read the old shop',
        status: 'completed',
        duration_ms: 4200,
        output: '214 orders\n38 products',
      },
      {
        id: 'check',
        name: 'Check the rows',
        status: 'failed',
        duration_ms: 850,
        error: 'Row 12 has no date.',
        substeps: [
          { name: 'Products', status: 'completed' },
          { name: 'Orders', status: 'failed', detail: 'one row' },
        ],
      },
      { id: 'write', name: 'Write the new shop', status: 'pending', description: 'Nothing is written yet.' },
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
      {
        id: '2',
        action: 'modify',
        path: 'list.txt',
        diff: { before: 'invoice.pdf\nsetup.dmg', after: 'Invoices/invoice.pdf\nsetup.dmg' },
      },
      { id: '3', action: 'delete', path: 'setup (1).dmg', size: '120 MB', selectable: true, selected: false },
    ],
    total_size: '120 MB',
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
