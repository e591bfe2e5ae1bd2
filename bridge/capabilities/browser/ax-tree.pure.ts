/** A node of a page's accessibility tree, with what agents are told of it. */
export interface RawAXNode {
  role: string;
  name?: string;
  value?: string | number | boolean;
  description?: string;
  children?: RawAXNode[];
}

/** What a ref stands for: the element of this role and name, wherever the page now has it. */
export interface RefEntry {
  role: string;
  name: string;
  /** Its place among the elements that share both, and how many these were. */
  position: number;
  count: number;
}

interface Held<T> {
  value?: T;
}

/** A node as the browser reports it. */
export interface ProtocolNode {
  nodeId: string;
  role?: Held<unknown>;
  name?: Held<unknown>;
  value?: Held<unknown>;
  description?: Held<unknown>;
  childIds?: string[];
}

export function cdpNodesToTree(nodes: readonly ProtocolNode[] = []): RawAXNode | undefined {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const convert = ({ role, name, value, description, childIds = [] }: ProtocolNode): RawAXNode => ({
    role: textOf(role) || 'none',
    // Some browsers keep the blanks around a label.
    name: textOf(name)?.trim(),
    value: value?.value as RawAXNode['value'],
    description: textOf(description),
    children: childIds.flatMap((id) => byId.get(id) ?? []).map(convert),
  });
  return nodes[0] && convert(nodes[0]);
}

const textOf = (held: Held<unknown> | undefined) =>
  held?.value === undefined ? undefined : String(held.value);

/** Wrappers and bare text: nothing an agent could point at. */
const WITHOUT_REF = new Set(['none', 'generic', 'StaticText']);

/** The page as an indented text, a line for each element, and what its refs stand for. */
export function formatAccessibilityTree(root: RawAXNode): { text: string; refs: Map<string, RefEntry> } {
  const lines: string[] = [];
  const refs = new Map<string, RefEntry>();
  const twins = new Map<string, RefEntry[]>();

  const write = ({ role, name = '', value, description, children = [] }: RawAXNode, depth: number) => {
    // One line of a text as it is laid out: the whole text has just been written.
    if (role === 'InlineTextBox') return;
    const indent = '  '.repeat(depth);
    const hasRef = !WITHOUT_REF.has(role);
    if (hasRef) {
      const ref = `e${refs.size + 1}`;
      const key = JSON.stringify([role, name]);
      const same = twins.get(key) ?? [];
      twins.set(key, same);
      const entry = { role, name, position: same.length, count: 0 };
      same.push(entry);
      refs.set(ref, entry);
      const words = [
        `[@${ref}] ${role}`,
        name && `"${asData(name)}"`,
        value && `value="${asData(String(value))}"`,
        description && `(${asData(description)})`,
      ];
      lines.push(indent + words.filter(Boolean).join(' '));
    } else if (name) lines.push(indent + asData(name));
    for (const child of children) write(child, hasRef ? depth + 1 : depth);
  };
  write(root, 0);

  for (const same of twins.values()) for (const entry of same) entry.count = same.length;
  return { text: lines.join('\n'), refs };
}

/** Whoever writes on a page must not be able to write a line that an agent takes for an element with a ref. */
const asData = (text: string) => text.replace(/[\r\n\u2028\u2029]+/g, ' ').replaceAll('[@', '[ @');
