import { extname } from 'node:path';
import type { SyntaxNode, Tree } from '@lezer/common';
import { parser as script } from '@lezer/javascript';
import { parser as python } from '@lezer/python';

/**
 * What code does, by its syntax: a mention in a comment, a text or a page does nothing. Where it can't be told what an object
 * is, nothing is claimed of it.
 */
export class CodeReader {
  private readonly tree: Tree;
  private readonly isPython: boolean;
  /** What the names of this file stand for. */
  private readonly meanings = new Map<string, (SyntaxNode | 'parameter' | 'environment' | 'other')[]>();

  constructor(
    path: string,
    private readonly code: string,
  ) {
    this.isPython = extname(path) === '.py';
    const dialect = /\.[mc]?ts$/.test(path) ? 'ts' : /\.tsx$/.test(path) ? 'ts jsx' : 'jsx';
    this.tree = this.isPython ? python.parse(code) : script.configure({ dialect }).parse(code);
    for (const node of this.nodes('VariableDefinition')) this.learn(node);
  }

  /** Whether it asks the environment for a variable. To set or delete it is no use of it. */
  readsVariable(key: string): boolean {
    const asks = (node: SyntaxNode): boolean => {
      const last = node.lastChild;
      if (node.name === 'CallExpression') {
        const callee = node.firstChild;
        if (!callee || this.argumentsOf(node)[0] === undefined) return false;
        if (this.stringIn(this.argumentsOf(node)[0]) !== key) return false;
        const [name, of] = [this.nameOf(callee), callee.name === 'MemberExpression' && callee.firstChild];
        return name === 'getenv' || (name === 'get' && Boolean(of && this.isEnvironment(of)));
      }
      const said =
        last?.name === 'PropertyName'
          ? this.text(last)
          : this.stringIn(last?.name === 'Subscript' ? last.firstChild?.nextSibling : last?.prevSibling);
      return (
        said === key && Boolean(node.firstChild && this.isEnvironment(node.firstChild)) && !isWritten(node)
      );
    };
    const takesOut = (pattern: SyntaxNode) => {
      const value = pattern.parent?.lastChild;
      const from = value?.name === ';' ? value.prevSibling : value;
      const names = pattern.getChildren('PatternProperty').map((property) => property.firstChild);
      return (
        Boolean(from && this.isEnvironment(from)) && names.some((name) => name && this.text(name) === key)
      );
    };
    return (
      this.nodes('CallExpression', 'MemberExpression').some(asks) ||
      this.nodes('ObjectPattern').some(takesOut)
    );
  }

  /** Whether it has a server answer a path. `methods` are in upper case. */
  servesPath(path: string, methods: readonly string[]): boolean {
    const verbs = new Set([...methods.map((method) => method.toLowerCase()), 'all']);
    const bare = path.replace(/^\/+/, '');
    const isPath = (node: SyntaxNode | null | undefined) => this.stringIn(node)?.replace(/^\/+/, '') === bare;
    const isRoute = (call: SyntaxNode) => {
      const callee = unwrapped(call.firstChild);
      const [first, ...others] = this.argumentsOf(call);
      const on = callee?.name === 'MemberExpression' ? callee.firstChild : null;
      if (!on || !first || !verbs.has((this.nameOf(callee!) ?? '').toLowerCase())) return false;
      // app.route('/orders').get(answer)
      const named = on.name === 'CallExpression' && this.nameOf(on.firstChild!) === 'route';
      if (named && isPath(this.argumentsOf(on)[0])) return this.isRouter(on);
      const handler = others.at(-1);
      return isPath(first) && handler !== undefined && !DATA.test(handler.name) && this.isRouter(on);
    };
    const isMark = (mark: SyntaxNode) => {
      const call = mark.getChild('CallExpression') ?? mark;
      const given = this.argumentsOf(call);
      const name = this.isPython
        ? mark.getChildren('VariableName').map(this.text).at(-1)
        : call.firstChild && this.nameOf(call.firstChild);
      if (!name || !isPath(given[0])) return false;
      if (name !== 'route') return verbs.has(name.toLowerCase());
      const listed = /\bmethods\s*=\s*[[(]([^\])]*)/.exec(this.text(call))?.[1] ?? "'GET'";
      return methods.some((method) => new RegExp(`['"]${method}['"]`, 'i').test(listed));
    };
    return (
      (!this.isPython && this.nodes('CallExpression').some(isRoute)) ||
      this.nodes('Decorator').some(isMark) ||
      (this.comparesWith('url', 'pathname').some(isPath) && this.answersByHand(methods))
    );
  }

  /** A server without a framework looks at each request by itself, and takes any method unless it asks for one. */
  private answersByHand(methods: readonly string[]): boolean {
    const isServer = (call: SyntaxNode) => SERVER.test(this.nameOf(call.firstChild!) ?? '');
    const taken = this.comparesWith('method').map((node) => this.stringIn(node));
    return (
      this.nodes('CallExpression').some(isServer) &&
      (taken.length === 0 || taken.some((method) => method !== undefined && methods.includes(method)))
    );
  }

  /** What something by one of these names is compared with. */
  private comparesWith(...names: string[]): SyntaxNode[] {
    const isOne = (node: SyntaxNode | null) => node !== null && names.includes(this.nameOf(node) ?? '');
    const compared = this.nodes('BinaryExpression').flatMap((node) => {
      const [left, right] = [node.firstChild, node.lastChild];
      if (!right || !/^={2,3}$/.test(this.text(node.getChild('CompareOp') ?? right))) return [];
      return isOne(left) ? right : isOne(right) ? left! : [];
    });
    const chosen = this.nodes('SwitchStatement').flatMap((node) => {
      const asked = node.getChild('ParenthesizedExpression');
      const labels = node.getChild('SwitchBody')?.getChildren('CaseLabel') ?? [];
      return isOne(asked) ? labels.flatMap((label) => label.firstChild?.nextSibling ?? []) : [];
    });
    return [...compared, ...chosen];
  }

  /** Whether it hands out a function by one of these names. */
  exports(names: readonly string[]): boolean {
    return this.nodes('ExportDeclaration').some((node) => {
      const declared = node.getChild('FunctionDeclaration') ?? node.getChild('VariableDeclaration');
      const own = declared?.getChildren('VariableDefinition') ?? [];
      const group = node.getChild('ExportGroup');
      const handed = group
        ? group.getChildren('VariableName').filter((name) => name.nextSibling?.name !== 'as')
        : [];
      return [...own, ...handed].some((name) => names.includes(this.text(name)));
    });
  }

  private readonly text = (node: SyntaxNode): string => this.code.slice(node.from, node.to);

  private nodes(...names: string[]): SyntaxNode[] {
    const found: SyntaxNode[] = [];
    this.tree.iterate({ enter: (node) => void (names.includes(node.name) && found.push(node.node)) });
    return found;
  }

  private learn(definition: SyntaxNode): void {
    const { parent } = definition;
    let meaning: SyntaxNode | 'parameter' | 'environment' | 'other' = 'other';
    if (parent?.name === 'ParamList') meaning = 'parameter';
    else if (parent?.name === 'VariableDeclaration') {
      let value = definition.nextSibling;
      while (value && value.name !== 'Equals' && value.name !== ',') value = value.nextSibling;
      meaning = (value?.name === 'Equals' && value.nextSibling) || 'other';
    } else if (parent?.name === 'ImportGroup' && ENVIRONMENTS.test(this.text(parent.parent!))) {
      meaning = 'environment';
    }
    const name = this.text(definition);
    this.meanings.set(name, [...(this.meanings.get(name) ?? []), meaning]);
  }

  private isEnvironment(given: SyntaxNode): boolean {
    const node = unwrapped(given)!;
    const text = this.text(node).replaceAll(/[\s?!]/g, '');
    if (/^(?:globalThis\.)?(?:process|Bun|Deno|import\.meta)\.env$|^(?:os\.)?environ$/.test(text)) {
      const own = this.meanings.get(/^\w+/.exec(text)![0]) ?? [];
      return !own.some((meaning) => typeof meaning === 'object' && meaning.name === 'ObjectExpression');
    }
    if (node.name === 'VariableName') {
      const meanings = this.meanings.get(text) ?? [];
      return meanings.some(
        (meaning) =>
          meaning === 'environment' ||
          (meaning === 'parameter' && text === 'env') ||
          (typeof meaning === 'object' && this.isEnvironment(meaning)),
      );
    }
    // What a request brings along, such as `c.env`.
    const of = node.name === 'MemberExpression' && this.nameOf(node) === 'env' ? node.firstChild : null;
    return of?.name === 'VariableName' && (this.meanings.get(this.text(of)) ?? []).includes('parameter');
  }

  /** Whatever makes requests is written the same way, so an object has to be known as one that answers them. */
  private isRouter(given: SyntaxNode): boolean {
    const node = unwrapped(given)!;
    const callee = node.name === 'NewExpression' ? node.firstChild?.nextSibling : node.firstChild;
    if (node.name === 'NewExpression' || node.name === 'CallExpression') {
      if (!callee) return false;
      // In a chain, each call gives back what it was made on.
      return (
        ROUTER.test(this.nameOf(callee) ?? '') ||
        (callee.name === 'MemberExpression' && this.isRouter(callee.firstChild!))
      );
    }
    const name = this.nameOf(node) ?? '';
    const made = (this.meanings.get(name) ?? []).filter((meaning) => typeof meaning === 'object');
    return made.length > 0 && node.name === 'VariableName'
      ? made.some((value) => this.isRouter(value))
      : ROUTER.test(name);
  }

  /** The last name of `a.b.c`. */
  private nameOf(given: SyntaxNode): string | undefined {
    const node = unwrapped(given)!;
    if (node.name === 'VariableName') return this.text(node);
    const last = node.name === 'MemberExpression' ? node.lastChild : null;
    return last?.name === 'PropertyName' ? this.text(last) : undefined;
  }

  private argumentsOf(call: SyntaxNode): SyntaxNode[] {
    const list = call.getChild('ArgList');
    const given: SyntaxNode[] = [];
    for (let node = list?.firstChild; node; node = node.nextSibling)
      if (!/^[(),]$/.test(node.name)) given.push(node);
    return given;
  }

  private stringIn(node: SyntaxNode | null | undefined): string | undefined {
    const isText = node && (node.name === 'String' || (node.name === 'TemplateString' && !node.firstChild));
    return isText ? /^\w{0,2}['"`]([\s\S]*)['"`]$/.exec(this.text(node))?.[1] : undefined;
  }
}

const ENVIRONMENTS = /from\s*['"](?:(?:node:)?process|bun|cloudflare:workers|std-env|\$env\/[\w/]+)['"]/;
/** What its makers and everybody's examples call something that answers requests. */
const ROUTER = /^(?!.*mock).*(?:app|router|routes|server|express|fastify|hono|koa|polka|elysia|restify)$/i;
/** What begins to listen, with the function that answers. */
const SERVER = /^(?:createServer|serve)$/;
/** None of these answers anything. */
const DATA = /^(?:ObjectExpression|ArrayExpression|String|TemplateString|Number|BooleanLiteral|null)$/;

/** Without brackets, types and signs around it. */
function unwrapped(node: SyntaxNode | null): SyntaxNode | null {
  if (node?.name === 'ParenthesizedExpression') return unwrapped(node.firstChild?.nextSibling ?? null);
  const isAround = /^(?:PostfixExpression|InstantiationExpression)$/.test(node?.name ?? '');
  const isTyped = node?.name === 'BinaryExpression' && node.getChild('as');
  return isAround || isTyped ? unwrapped(node!.firstChild) : node;
}

function isWritten(node: SyntaxNode): boolean {
  const { parent } = node;
  if (parent?.name === 'UnaryExpression') return parent.firstChild?.name === 'delete';
  const isTarget = /^Assign(?:ment(?:Expression)?|Statement)$/.test(parent?.name ?? '');
  return (isTarget && parent?.firstChild?.from === node.from) || parent?.name === 'DeleteStatement';
}
