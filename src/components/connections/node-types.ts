/*
 * Fixed tables give workflow node kinds their names, icons and colours, and small functions look
 * them up. A kind is sought among the built-in nodes first, then, for icon and colour, among the
 * triggers, and is otherwise treated as an app, named and drawn by its slug. Every lookup ends in
 * a fallback, so an unknown kind still gets something to show.
 */
import { connectionName } from '@/common/connections/toolkits.pure';
import { titleCase } from '@/common/text/title-case.pure';
import { toolkitIconUrl } from './connection-mark';

/** How the kinds of workflow nodes look and what they are called, before anybody asked the workflow service. */

export interface NodeColors {
  /**
   * All three are Tailwind classes. They are written out whole in the palettes below because
   * Tailwind finds classes by scanning the source, and would miss any that are put together at run
   * time.
   */
  bg: string;
  border: string;
  icon: string;
}

export interface NodeCategory {
  id: string;
  label: string;
  description: string;
  /**
   * The name of an icon, not a component, so that the tables stay plain data.
   */
  icon: string;
  colors: NodeColors;
}

const AMBER = {
  bg: 'bg-(--bm-warning-dot)/12',
  border: 'border-(--bm-warning-dot)/35',
  icon: 'text-warning',
};
const BLUE = { bg: 'bg-primary-soft', border: 'border-primary/30', icon: 'text-link' };
const GREEN = {
  bg: 'bg-(--bm-success-dot)/12',
  border: 'border-(--bm-success-dot)/35',
  icon: 'text-success',
};
const VIOLET = {
  bg: 'bg-[oklch(0.6_0.17_300/0.12)]',
  border: 'border-[oklch(0.6_0.17_300/0.35)]',
  icon: 'text-[light-dark(oklch(0.48_0.17_300),oklch(0.78_0.12_300))]',
};
const GREY = { bg: 'bg-muted', border: 'border-border', icon: 'text-muted-foreground' };

/** In the order in which the node picker shows them. */
export const NODE_CATEGORIES: readonly NodeCategory[] = [
  {
    id: 'trigger',
    label: 'Triggers',
    description: 'Start the workflow by itself',
    icon: 'Zap',
    colors: AMBER,
  },
  { id: 'ai', label: 'AI', description: 'Models and agents', icon: 'Sparkles', colors: VIOLET },
  {
    id: 'integration',
    label: 'Apps',
    description: 'Do something in a connected app',
    icon: 'Plug',
    colors: GREY,
  },
  { id: 'core', label: 'Web', description: 'Call an address, answer a call', icon: 'Globe', colors: BLUE },
  { id: 'logic', label: 'Logic', description: 'Choose which way to go', icon: 'GitBranch', colors: BLUE },
  { id: 'data', label: 'Data', description: 'Shape, read and write data', icon: 'Database', colors: GREEN },
  { id: 'code', label: 'Code', description: 'Run your own code', icon: 'Code', colors: GREEN },
];

/**
 * An unknown id still gives a full category: "my_tools" keeps its id, is labelled from "my tools"
 * and comes in grey with a box.
 */
export const nodeCategory = (id: string): NodeCategory =>
  NODE_CATEGORIES.find((category) => category.id === id) ?? {
    id,
    label: titleCase(id.replaceAll('_', ' ')),
    description: 'More kinds of nodes',
    icon: 'Box',
    colors: GREY,
  };

/**
 * The lookups read these tuples by position: 0 is the name, 1 the icon, 2 the colours. A key added
 * here also stops counting as an app in `isAppNode`.
 */
const NODES: Readonly<Record<string, [name: string, icon: string, colors: NodeColors]>> = {
  schedule: ['Schedule', 'Clock', AMBER],
  webhook: ['Webhook', 'Webhook', AMBER],
  ai_agent: ['AI agent', 'Bot', VIOLET],
  ai_core: ['AI core', 'Sparkles', VIOLET],
  image_model: ['Image model', 'Image', VIOLET],
  http_request: ['HTTP request', 'Globe', BLUE],
  respond: ['Respond', 'Reply', BLUE],
  condition: ['Condition', 'GitBranch', BLUE],
  switch: ['Switch', 'Split', BLUE],
  mapping: ['Mapping', 'ArrowRightLeft', GREEN],
  postgres: ['PostgreSQL', 'Database', GREEN],
  code_javascript: ['JavaScript', 'Code', GREEN],
  code_python: ['Python', 'Code', GREEN],
};

/** What else starts a workflow. */
const TRIGGER_ICONS: Readonly<Record<string, string>> = {
  manual: 'Hand',
  event: 'Bell',
  app_event: 'Bell',
  poll: 'RefreshCw',
  file_watch: 'Eye',
  screen_watch: 'Monitor',
  app_state: 'Monitor',
  clipboard_watch: 'Clipboard',
  idle_detection: 'Moon',
  ai_condition: 'Brain',
  rule_condition: 'ListChecks',
  smart_email: 'Mail',
};
/**
 * `Object.hasOwn` keeps a type such as "constructor" from finding what every object inherits.
 * `known` guards itself the same way.
 */
const triggerIcon = (type: string) => (Object.hasOwn(TRIGGER_ICONS, type) ? TRIGGER_ICONS[type] : undefined);

const known = (type: string) => (Object.hasOwn(NODES, type) ? NODES[type] : undefined);
/** Every kind that isn't our own is an action of a connected app. */
export const isAppNode = (type: string) => known(type) === undefined;

/**
 * Takes off only a leading prefix, in any case: "composio_gmail" becomes "gmail", and "gmail"
 * stays as it is.
 */
const toolkitOf = (type: string) => type.replace(/^composio_/i, '');

/** For `IconRenderer`: the name of an icon, or where an app's logo lies. Apps are also asked for as "composio_" + slug. */
export function getNodeIcon(type: string): string {
  // The order matters: a built-in or trigger icon wins over an app's logo of the same name. The
  // plug is left for kinds for which none of the three has anything.
  return (
    known(type)?.[1] ??
    triggerIcon(type) ??
    toolkitIconUrl(toolkitOf(type)) ??
    (type === 'default' ? 'Box' : 'Plug')
  );
}

/**
 * "webhook" has its own colours, "manual" is amber because it has a trigger icon, and "gmail" ends
 * up grey.
 */
export const getNodeColors = (type: string): NodeColors =>
  known(type)?.[2] ?? (triggerIcon(type) ? AMBER : GREY);

/**
 * Triggers outside `NODES` have no name of their own here, so they are named by `connectionName`
 * like apps.
 */
export const getNodeTypeDisplayName = (type: string): string =>
  known(type)?.[0] ?? connectionName(toolkitOf(type));
