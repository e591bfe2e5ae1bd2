/*
 * Feeds single steps and a short row of them to the app finder and compares name, action and
 * origin. Together the cases cover each kind of clue and the inputs that must find nothing.
 */
import { expect, it } from 'vitest';
import { connectionsOf, stepConnection } from './step-connection.pure';

it('finds the app behind a step', () => {
  // The `{}` lets a step without an app come out as three undefined values, which `none` stands
  // for.
  const found = (input: Record<string, unknown>, type = 'tool_call') => {
    const { name, action, via } = stepConnection({ type, input }) ?? {};
    return [name, action, via];
  };
  const none = [undefined, undefined, undefined];
  // The two Shopify cases differ only in the step's type, which decides whether a guessed app is
  // believed. In the GitHub case the named toolkit wins over the Slack tool, and no action is
  // told.
  expect([
    found({ tool: 'GOOGLESHEETS_BATCH_UPDATE' }),
    found({ tool: 'cloudflare_api_key_list' }),
    found({ tool: 'shopify_get_orders' }),
    found({ tool: 'shopify_get_orders' }, 'app_action'),
    found({ toolkit: 'GitHub', tool: 'SLACK_SEND' }),
    found({ brimlet_tool: 'mcp__Linear__create_issue' }),
    found({ brimlet_tool: 'mcp__' }),
    found({ command: 'brimlet connection run SLACK_SEND_MESSAGE --json' }),
    found({ command: 'brimlet connection run my_own_thing' }),
  ]).toEqual([
    ['Google Sheets', 'batch update', 'connection'],
    ['Cloudflare Api Key', 'list', 'connection'],
    none,
    ['Shopify', 'get orders', 'connection'],
    ['GitHub', undefined, 'connection'],
    ['Linear', 'create issue', 'mcp'],
    none,
    ['Slack', 'send message', 'connection'],
    none,
  ]);
});

it('names each app of a row of steps once', () => {
  const steps = ['GMAIL_SEND_EMAIL', 'SLACK_SEND_MESSAGE', 'gmail_fetch_emails', 'unknown'].map((tool) => ({
    type: 'tool_call',
    input: { tool },
  }));
  // Gmail comes twice in different case but keeps its first place, and "unknown" has no "_" to
  // guess from.
  expect(connectionsOf(steps).map(({ name }) => name)).toEqual(['Gmail', 'Slack']);
});
