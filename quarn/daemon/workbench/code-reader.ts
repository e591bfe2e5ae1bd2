/*
 * Parses one JavaScript, TypeScript or Python file and offers its subclasses ways to ask about the
 * syntax tree. The constructor walks the tree once and records what each name is bound to: a
 * value's node, or a word for a parameter, a router or an import from the environment. The lookups
 * afterwards rest on that record and on the source text, from which nodes are read by position.
 * Since the constructor calls learn and remember, an override of these in a subclass would run
 * before that subclass's own fields are set.
 */
import { extname } from 'node:path';
import type { SyntaxNode, SyntaxNodeRef, Tree } from '@lezer/common';
import { parser as script } from '@lezer/javascript';
import { parser as python } from '@lezer/python';

/**
 * What code does, by its syntax: a mention in a comment, a text or a page does nothing. Where it can't be told what an object
 * is, nothing is claimed of it.
 */
export class CodeReader {
  protected readonly tree: Tree;
  protected readonly isPython: boolean;
  /** What the names of this file stand for. */
  protected readonly meanings = new Map<string, NameMeaning[]>();

  constructor(
    path: string,
    protected readonly code: string,
  ) {
    this.isPython = extname(path) === '.py';
    // Plain TypeScript is parsed without JSX, because there "<T>value" is a type assertion and not
    // a tag.
    const dialect = /\.[mc]?ts$/.test(path) ? 'ts' : /\.tsx$/.test(path) ? 'ts jsx' : 'jsx';
    this.tree = this.isPython ? python.parse(code) : script.configure({ dialect }).parse(code);
    for (const node of this.nodes('VariableDefinition')) this.learn(node);
    // In Python an assignment is what binds a name: "x = 1" stores the node of 1 under x.
    for (const node of this.isPython ? this.nodes('AssignStatement') : []) {
      const value = node.getChild('AssignOp')?.nextSibling;
      if (value && node.firstChild) this.remember(node.firstChild, value);
    }
  }

  protected readonly text = (node: SyntaxNode): string => this.code.slice(node.from, node.to);

  protected nodes(...names: string[]): SyntaxNode[] {
    return this.nodesIn(this.tree.topNode, ...names);
  }

  protected nodesIn({ from, to }: SyntaxNode, ...names: string[]): SyntaxNode[] {
    const found: SyntaxNode[] = [];
    const enter = (node: SyntaxNodeRef) => {
      // The walk also enters nodes that merely overlap the range, such as the parents of the given
      // node, so the bounds are checked again. The given node itself can be among the results.
      if (node.from >= from && node.to <= to && names.includes(node.name)) found.push(node.node);
    };
    this.tree.iterate({ from, to, enter });
    return found;
  }

  protected learn(definition: SyntaxNode): void {
    const { parent } = definition;
    let meaning: NameMeaning = 'other';
    const type = definition.nextSibling?.name === 'TypeAnnotation' ? this.text(definition.nextSibling) : '';
    if (parent?.name === 'ParamList') meaning = ROUTER_TYPE.test(type) ? 'router' : 'parameter';
    else if (parent?.name === 'VariableDeclaration') {
      let value = definition.nextSibling;
      // Stops at a comma so as not to take a neighbour's value: in "let a, b = 2" a becomes
      // "other" and b gets the node of 2.
      while (value && value.name !== 'Equals' && value.name !== ',') value = value.nextSibling;
      meaning = (value?.name === 'Equals' && value.nextSibling) || 'other';
    } else if (parent?.name === 'ImportGroup' && ENVIRONMENTS.test(this.text(parent.parent!))) {
      meaning = 'environment';
    }
    this.remember(definition, meaning);
  }

  protected remember(named: SyntaxNode, meaning: NameMeaning): void {
    const name = this.text(named);
    // Scopes aren't told apart, so a name that is declared in two functions keeps both meanings,
    // in the order they were recorded.
    this.meanings.set(name, [...(this.meanings.get(name) ?? []), meaning]);
  }

  protected valuesOf(name: string): SyntaxNode[] {
    // Only nodes are objects; the other meanings are plain words and drop out. An unknown name
    // gives an empty list.
    return (this.meanings.get(name) ?? []).filter((meaning) => typeof meaning === 'object');
  }

  /** The last name of `a.b.c`. */
  protected nameOf(given: SyntaxNode): string | undefined {
    const node = unwrapped(given)!;
    if (node.name === 'VariableName') return this.text(node);
    // For "a.b.c" this is c. "a[b]" ends with a bracket instead of a property name, so it has no
    // name.
    const last = node.name === 'MemberExpression' ? node.lastChild : null;
    return last?.name === 'PropertyName' ? this.text(last) : undefined;
  }

  protected argumentsOf(call: SyntaxNode): SyntaxNode[] {
    const list = call.getChild('ArgList');
    const given: SyntaxNode[] = [];
    for (let node = list?.firstChild; node; node = node.nextSibling)
      if (!/^[(),]$/.test(node.name)) given.push(node);
    return given;
  }

  protected stringIn(node: SyntaxNode | null | undefined): string | undefined {
    // A template with a placeholder has child nodes and no fixed text, so it gives nothing. The
    // prefix in the pattern lets Python's r"" and b"" through, and escapes stay as written.
    const isText = node && (node.name === 'String' || (node.name === 'TemplateString' && !node.firstChild));
    return isText ? /^\w{0,2}['"`]([\s\S]*)['"`]$/.exec(this.text(node))?.[1] : undefined;
  }
}

export type NameMeaning = SyntaxNode | 'parameter' | 'router' | 'environment' | 'other';

const ENVIRONMENTS =
  /from\s*['"](?:(?:node:)?process|bun|cloudflare:workers|std-env|hono\/adapter|\$env\/[\w/]+)['"]/;
/** What says of a parameter that it is one. */
const ROUTER_TYPE = /(?:Express|Application|Router|Hono|FastifyInstance|Koa|Elysia)\b/;

/** Without brackets, types and signs around it. */
export function unwrapped(node: SyntaxNode | null): SyntaxNode | null {
  if (node?.name === 'ParenthesizedExpression') return unwrapped(node.firstChild?.nextSibling ?? null);
  const isAround = /^(?:PostfixExpression|InstantiationExpression)$/.test(node?.name ?? '');
  const isTyped = node?.name === 'BinaryExpression' && (node.getChild('as') ?? node.getChild('satisfies'));
  // Works from the outside in: "(app as any)!" loses its sign, its brackets and its type until app
  // is left. A sum is a BinaryExpression too, but without "as" or "satisfies" it stays whole.
  return isAround || isTyped ? unwrapped(node!.firstChild) : node;
}
