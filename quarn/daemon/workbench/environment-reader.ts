import type { SyntaxNode } from '@lezer/common';
import { CodeReader, unwrapped } from './code-reader';

/** Which variables of its environment code asks for. */
export class EnvironmentReader extends CodeReader {
  private readonly inQuestion = new Set<string>();

  /**
   * Whether it asks the environment for a variable. To set or delete it is no use of it. `askers` are functions that look up
   * what they are given.
   */
  readsVariable(key: string, askers: readonly string[]): boolean {
    const asks = (node: SyntaxNode): boolean => {
      const last = node.lastChild;
      if (node.name === 'CallExpression') {
        if (this.isGivenEnvironment(node)) return this.listsName(node, key);
        const isNamed = this.stringIn(this.argumentsOf(node)[0]) === key;
        return isNamed && (this.looksUp(node) || askers.includes(this.nameOf(node.firstChild!) ?? ''));
      }
      const said = last?.name === 'PropertyName' ? this.text(last) : this.stringIn(indexOf(node));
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
    const isField = (settings: SyntaxNode) =>
      settings.getChild('ArgList')?.getChildren('VariableName').map(this.text).includes('BaseSettings') &&
      settings
        .getChild('Body')
        ?.getChildren('AssignStatement')
        .some((field) => this.text(field.firstChild!).toUpperCase() === key.toUpperCase());
    return (
      this.nodes('CallExpression', 'MemberExpression').some(asks) ||
      this.nodes('ObjectPattern').some(takesOut) ||
      this.nodes('ClassDefinition').some(isField)
    );
  }

  /** The functions that look up the variable whose name they are given. */
  askers(): string[] {
    return this.nodes('CallExpression', 'MemberExpression').flatMap((node) => {
      const isCall = node.name === 'CallExpression';
      const name = isCall ? this.argumentsOf(node)[0] : indexOf(node);
      if (name?.name !== 'VariableName') return [];
      const isAsked = isCall ? this.looksUp(node) : this.isEnvironment(node.firstChild!);
      return (isAsked && this.functionWith(node, this.text(name))) || [];
    });
  }

  /** The name of the function around a place that has this parameter. */
  private functionWith(place: SyntaxNode, parameter: string): string | undefined {
    for (let at = place.parent; at; at = at.parent) {
      const list = at.getChild('ParamList');
      const own = list && [...list.getChildren('VariableDefinition'), ...list.getChildren('VariableName')];
      if (!own?.some((one) => this.text(one) === parameter)) continue;
      const named = at.getChild('VariableDefinition') ?? at.getChild('VariableName');
      const holder =
        at.parent?.name === 'VariableDeclaration' ? at.parent.getChild('VariableDefinition') : null;
      const name = at.name === 'ArrowFunction' ? holder : (named ?? holder);
      return name ? this.text(name) : undefined;
    }
    return undefined;
  }

  /** `getenv(…)`, or `get(…)` of an environment. */
  private looksUp(call: SyntaxNode): boolean {
    const callee = call.name === 'CallExpression' ? call.firstChild : null;
    const of = callee?.name === 'MemberExpression' ? callee.firstChild : null;
    const name = callee && this.nameOf(callee);
    return name === 'getenv' || (/^(get|pop)$/.test(name ?? '') && Boolean(of && this.isEnvironment(of)));
  }

  /** Such as what checks it against a list of names, in whole or as one of several settings. */
  private isGivenEnvironment(call: SyntaxNode): boolean {
    return this.argumentsOf(call).some(
      (given) =>
        this.isEnvironment(given) ||
        given.getChildren('Property').some((property) => this.isEnvironment(property.lastChild!)),
    );
  }

  /** Whether such a list, there or where it is named, says what a variable of this name has to be. */
  private listsName(call: SyntaxNode, key: string): boolean {
    const named = this.nodesIn(call, 'VariableName').flatMap((name) => this.valuesOf(this.text(name)));
    return [call, ...named].some((place) =>
      this.nodesIn(place, 'Property').some(
        ({ firstChild, lastChild }) => this.text(firstChild!) === key && lastChild?.name === 'CallExpression',
      ),
    );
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
      // One can stand for what is made of it.
      if (this.inQuestion.has(text)) return false;
      this.inQuestion.add(text);
      const isOne = meanings.some(
        (meaning) =>
          meaning === 'environment' ||
          (meaning === 'parameter' && text === 'env') ||
          (typeof meaning === 'object' && this.isEnvironment(meaning)),
      );
      this.inQuestion.delete(text);
      return isOne;
    }
    // What was made of it as a whole holds what is in it.
    if (node.name === 'CallExpression') {
      const maker = unwrapped(node.firstChild)!;
      return this.isGivenEnvironment(node) || (maker.name === 'VariableName' && this.isEnvironment(maker));
    }
    if (node.name === 'MemberExpression' && this.nameOf(node) === 'data')
      return this.isEnvironment(node.firstChild!);
    // What a request brings along, such as `c.env`.
    const of = node.name === 'MemberExpression' && this.nameOf(node) === 'env' ? node.firstChild : null;
    return of?.name === 'VariableName' && (this.meanings.get(this.text(of)) ?? []).includes('parameter');
  }
}

/** What stands in the brackets of `a[b]`. */
function indexOf({ lastChild: last }: SyntaxNode): SyntaxNode | null | undefined {
  return last?.name === 'Subscript' ? last.firstChild?.nextSibling : last?.prevSibling;
}

function isWritten(node: SyntaxNode): boolean {
  const { parent } = node;
  if (parent?.name === 'UnaryExpression') return parent.firstChild?.name === 'delete';
  const isTarget = /^Assign(?:ment(?:Expression)?|Statement)$/.test(parent?.name ?? '');
  return (isTarget && parent?.firstChild?.from === node.from) || parent?.name === 'DeleteStatement';
}
