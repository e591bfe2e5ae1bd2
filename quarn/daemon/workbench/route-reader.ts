import type { SyntaxNode } from '@lezer/common';
import { CodeReader, unwrapped } from './code-reader';

/** What code has a server answer, and what hangs below what. */
export class RouteReader extends CodeReader {
  /** The places that give the names of this file a meaning. */
  private readonly definitions = this.nodes('VariableDefinition').reduce((known, node) => {
    const name = this.text(node);
    return known.set(name, [...(known.get(name) ?? []), node]);
  }, new Map<string, SyntaxNode[]>());

  /** What code has listen, or hands to something that does: it answers requests, whatever it is called. */
  private readonly served = new Set(
    this.nodes('CallExpression', 'NewExpression').flatMap((call) => {
      // What makes a server makes requests, too: `http.createServer(answer).listen(80)`.
      const made = this.nodesIn(call.firstChild!, 'CallExpression');
      const listens =
        this.nameOf(call.firstChild!) === 'listen' && !made.some((each) => this.makesServer(each));
      const places = listens ? [call] : this.makesServer(call) ? this.argumentsOf(call) : [];
      return places.flatMap((place) => this.rootOf(this.settingIn(place, 'fetch') ?? place) ?? []);
    }),
  );

  /** The paths that it has a server answer by one of these methods, which are in upper case. */
  routes(methods: readonly string[]): ServedRoute[] {
    const verbs = new Set([...methods.map((method) => method.toLowerCase()), 'all']);
    const declared = this.nodes('CallExpression').flatMap((call) =>
      this.isPython
        ? [...this.addedRoute(call, methods, verbs), ...this.listedRoute(call, methods, verbs)]
        : this.routeOf(call, verbs),
    );
    const marked = this.nodes('Decorator').flatMap((mark) => this.markedRoute(mark, methods, verbs));
    const compared = this.placesByHand(methods).flatMap((place) =>
      this.comparesWith(place, ...(this.isPython ? ['path'] : ['url', 'pathname'])),
    );
    return [
      ...declared,
      ...marked,
      ...compared.flatMap((node) => this.pathsIn(node).map((path) => ({ path }))),
    ];
  }

  private routeOf(call: SyntaxNode, verbs: ReadonlySet<string>): ServedRoute[] {
    const callee = unwrapped(call.firstChild);
    const on = callee?.name === 'MemberExpression' ? callee.firstChild : null;
    const [first, ...others] = this.argumentsOf(call);
    const verb = (callee && this.nameOf(callee)?.toLowerCase()) ?? '';
    if (!on || !first || !this.isRouter(on)) return [];
    const found = (paths: readonly string[]) => paths.map((path) => ({ path, on: this.routerOf(on) }));
    // app.openapi(createRoute({ method: 'get', path: '/orders' }), answer)
    if (verb === 'route' || verb === 'openapi') {
      const about =
        (unwrapped(first)!.name === 'VariableName' ? this.valuesOf(this.text(first))[0] : first) ?? first;
      const said = (...names: string[]) => this.settingIn(about, ...names);
      return verbs.has((this.stringIn(said('method')) ?? '').toLowerCase())
        ? found(this.pathsIn(said('path', 'url')))
        : [];
    }
    if (verb === 'on')
      return verbs.has((this.stringIn(first) ?? '').toLowerCase()) ? found(this.pathsIn(others[0])) : [];
    if (!verbs.has(verb)) return [];
    // app.route('/orders').get(answer)
    const isNamed = on.name === 'CallExpression' && this.nameOf(on.firstChild!) === 'route';
    if (isNamed) return found(this.pathsIn(this.argumentsOf(on)[0]));
    const handler = others.at(-1);
    return handler !== undefined && !DATA.test(handler.name) ? found(this.pathsIn(first)) : [];
  }

  /** The paths of which nobody can say here whether requests to them are answered or made. */
  untold(methods: readonly string[]): string[] {
    return this.isPython ? [] : [...this.toldTo(methods), ...this.tabled()];
  }

  /** `{ '/orders': answer }` */
  private tabled(): string[] {
    return this.nodes('Property').flatMap(({ firstChild: path, lastChild: answer }) => {
      const isAnswer = !DATA.test(answer!.name) || this.nodesIn(answer!, 'ParamList').length > 0;
      return path!.name === 'String' && isAnswer ? this.pathsIn(path) : [];
    });
  }

  /** What is told to an object that may be of either kind. What is waited for was asked. */
  private toldTo(methods: readonly string[]): string[] {
    const verbs = new Set(methods.map((method) => method.toLowerCase()));
    return this.nodes('CallExpression').flatMap((call) => {
      const callee = unwrapped(call.firstChild);
      const [path, ...handlers] = this.argumentsOf(call);
      const isHandled = handlers.length > 0 && !DATA.test(handlers.at(-1)!.name);
      if (callee?.name !== 'MemberExpression' || !isHandled || call.parent?.name === 'AwaitExpression')
        return [];
      const isTold =
        verbs.has(this.nameOf(callee)?.toLowerCase() ?? '') && !this.isRouter(callee.firstChild!);
      return isTold ? this.pathsIn(path) : [];
    });
  }

  /** `app.add_api_route('/orders', answer)`, `app.router.add_get('/orders', answer)` */
  private addedRoute(
    call: SyntaxNode,
    methods: readonly string[],
    verbs: ReadonlySet<string>,
  ): ServedRoute[] {
    const callee = call.firstChild!;
    const [, way = ''] = /^add_(\w+)$/.exec(this.nameOf(callee) ?? '') ?? [];
    const isFor = /^(?:url_rule|api_route)$/.test(way) ? this.listsMethod(call, methods) : verbs.has(way);
    if (!isFor || callee.name !== 'MemberExpression') return [];
    return this.pathsIn(this.argumentsOf(call)[0]).map((path) => ({ path, on: this.rootOf(callee) }));
  }

  /**
   * What stands in a list: `path('orders/', answer)`, `Route('/orders', answer)`, `web.get('/orders', answer)`; or is
   * answered by a whole class: `router.register('orders', OrderViewSet)`.
   */
  private listedRoute(
    call: SyntaxNode,
    methods: readonly string[],
    verbs: ReadonlySet<string>,
  ): ServedRoute[] {
    const callee = call.firstChild!;
    const name = this.nameOf(callee) ?? '';
    const [at, answer] = this.argumentsOf(call);
    if (!answer || DATA.test(answer.name)) return [];
    if (name === 'register' && /ViewSet$/.test(this.text(answer)))
      return this.pathsIn(at).map((path) => ({ path, on: this.rootOf(callee) }));
    const isFor =
      (name === 'path' && !this.text(answer).startsWith('include(')) ||
      (name === 'Route' && this.listsMethod(call, methods)) ||
      (verbs.has(name) && this.rootOf(callee) === 'web');
    if (!isFor || call.parent?.name !== 'ArrayExpression') return [];
    const on = name === 'path' ? this.listAround(call) : undefined;
    return this.pathsIn(at).map((path) => ({ path: joined(this.pathAbove(call), path), on }));
  }

  /** What the calls around a place say of its path: `Mount('/api', routes=[…])`. */
  private pathAbove({ parent }: SyntaxNode): string {
    if (!parent) return '';
    const own = parent.name === 'CallExpression' ? this.pathsIn(this.argumentsOf(parent)[0]) : [];
    return joined(this.pathAbove(parent), ...own);
  }

  /** The variable of the list that a place is in, mostly the one that Django looks for. */
  private listAround(place: SyntaxNode): string {
    let at: SyntaxNode | null = place;
    while (at && at.name !== 'AssignStatement') at = at.parent;
    return at?.firstChild ? this.text(at.firstChild) : URLS;
  }

  /** `path('shop/', include('shop.urls'))`, `path('api/', include(router.urls))` */
  private included(): Mount[] {
    const calls = this.isPython ? this.nodes('CallExpression') : [];
    return calls.flatMap((call): Mount[] => {
      const [what] = this.nameOf(call.firstChild!) === 'include' ? this.argumentsOf(call) : [];
      if (!what) return [];
      const own = { at: this.pathAbove(call), on: this.listAround(call) };
      // include(('shop.urls', 'shop'))
      const module = this.stringIn(what.name === 'TupleExpression' ? what.getChild('String') : what);
      if (module !== undefined) return [{ ...own, router: URLS, from: [module.replaceAll('.', '/')] }];
      const router = this.rootOf(what);
      return router === undefined ? [] : [{ ...own, router, from: this.sourceOf(router, what) }];
    });
  }

  /** Python names the methods of a route beside it, or means GET. */
  private listsMethod(call: SyntaxNode, methods: readonly string[]): boolean {
    const listed = /\bmethods\s*=\s*[[(]([^\])]*)/.exec(this.text(call))?.[1] ?? "'GET'";
    return methods.some((method) => new RegExp(`['"]${method}['"]`, 'i').test(listed));
  }

  private markedRoute(
    mark: SyntaxNode,
    methods: readonly string[],
    verbs: ReadonlySet<string>,
  ): ServedRoute[] {
    const call = mark.getChild('CallExpression') ?? mark;
    const given = this.argumentsOf(call);
    const names = mark.getChildren('VariableName').map(this.text);
    const name = this.isPython ? names.at(-1) : call.firstChild && this.nameOf(call.firstChild);
    if (!name) return [];
    if (/^(api_)?route$/.test(name)) {
      if (!this.listsMethod(call, methods)) return [];
    } else if (!verbs.has(name.toLowerCase())) return [];
    const paths = given.length > 0 ? this.pathsIn(given[0]) : [''];
    if (this.isPython) return paths.map((path) => ({ path, on: names[0] }));
    // A class of answers can have a path of its own.
    const holder = mark.parent?.parent?.parent;
    // In front of `export` they stand by themselves.
    const places = [holder, holder?.parent?.name === 'ExportDeclaration' && holder.parent.prevSibling];
    const marks = places.flatMap((place) => (place ? place.getChildren('Decorator') : []));
    const [below = ''] = marks.flatMap((own) => {
      const controller = own.getChild('CallExpression');
      const [at] = controller ? this.argumentsOf(controller) : [];
      return at ? this.pathsIn(this.settingIn(at, 'path') ?? at) : [];
    });
    return paths.map((path) => ({ path: joined(below, path) }));
  }

  /** Where it hangs routers below others, or below a path. */
  mounts(): Mount[] {
    const hung = this.nodes('CallExpression').flatMap((call): Mount[] => {
      const callee = unwrapped(call.firstChild);
      const on = callee?.name === 'MemberExpression' ? callee.firstChild : null;
      if (!on || !MOUNTS.test(this.nameOf(callee!) ?? '')) return [];
      const given = this.argumentsOf(call);
      const prefix = this.prefixIn(call);
      const [at = prefix] = this.pathsIn(given[0]);
      const own = { at, on: this.routerOf(on) };
      return given.flatMap((router) => {
        const name = this.rootOf(router);
        return name === undefined ? [] : [{ ...own, router: name, from: this.sourceOf(name, router) }];
      });
    });
    // const api = app.basePath('/api')
    const made = [...this.meanings.keys()].flatMap((router) =>
      this.valuesOf(router).flatMap((value): Mount[] => {
        const on = this.rootOf(value);
        return on && on !== router && this.valuesOf(on).length > 0 ? [{ at: '', router, on, from: [] }] : [];
      }),
    );
    return [...hung, ...made, ...this.included()];
  }

  /** The path that a router was made with: `new Hono().basePath('/api')`, `APIRouter(prefix='/api')`. */
  baseOf(router: string): string {
    const [value] = this.valuesOf(router);
    if (!value) return '';
    const calls = this.nodesIn(value, 'CallExpression');
    const base = calls.find((call) => this.nameOf(call.firstChild!) === 'basePath');
    return base ? (this.pathsIn(this.argumentsOf(base)[0])[0] ?? '') : this.prefixIn(value);
  }

  /** The `prefix` that a call is given, in either language. */
  private prefixIn(call: SyntaxNode): string {
    const list = call.getChild('ArgList');
    const named = list?.getChildren('VariableName').find((name) => /^(url_)?prefix$/.test(this.text(name)));
    const said = this.isPython
      ? named?.nextSibling?.nextSibling
      : this.argumentsOf(call)
          .map((given) => this.settingIn(given, 'prefix'))
          .find(Boolean);
    return this.pathsIn(said)[0] ?? '';
  }

  private settingIn(place: SyntaxNode, ...names: string[]): SyntaxNode | undefined {
    const settings =
      place.name === 'ObjectExpression' ? place.getChildren('Property') : this.nodesIn(place, 'Property');
    const nameIn = (setting: SyntaxNode) => setting.getChild('PropertyDefinition') ?? setting.firstChild!;
    return settings.find((setting) => names.includes(this.text(nameIn(setting))))?.lastChild ?? undefined;
  }

  private pathsIn(node: SyntaxNode | null | undefined): string[] {
    const named = node?.name === 'VariableName' ? this.valuesOf(this.text(node))[0] : undefined;
    const texts = node?.name === 'ArrayExpression' ? node.getChildren('String') : [named ?? node];
    return texts.flatMap((text) => {
      const path = this.stringIn(text);
      return path === undefined ? [] : [joined(path)];
    });
  }

  /** The variable in which the router of a call stands. */
  private routerOf(on: SyntaxNode): string | undefined {
    const root = this.rootOf(on);
    if (root && (this.meanings.has(root) || this.isPython)) return root;
    let at: SyntaxNode | null = on;
    while (at && /^(?:MemberExpression|CallExpression|NewExpression|ParenthesizedExpression)$/.test(at.name))
      at = at.parent;
    const holder = at?.name === 'VariableDeclaration' ? at.getChild('VariableDefinition') : null;
    return holder ? this.text(holder) : root;
  }

  /** The first name of `a.b(c).d`. */
  private rootOf(node: SyntaxNode): string | undefined {
    let at = unwrapped(node);
    while (at && /^(?:MemberExpression|CallExpression)$/.test(at.name)) at = unwrapped(at.firstChild);
    return at?.name === 'VariableName' ? this.text(at) : undefined;
  }

  /** What a name was brought in from; in Python it can be a module itself, or of one. */
  private sourceOf(name: string, used: SyntaxNode): string[] {
    const calls = [used, ...this.valuesOf(name)].flatMap((place) => this.nodesIn(place, 'CallExpression'));
    const required = calls.find((call) => /^(require|import)$/.test(this.text(call.firstChild!)));
    if (required) return [this.stringIn(this.argumentsOf(required)[0]) ?? []].flat();
    const bringsIn = this.nodes('ImportDeclaration', 'ImportStatement').find((node) =>
      this.nodesIn(node, 'VariableDefinition', 'VariableName').some((one) => this.text(one) === name),
    );
    if (!bringsIn || !this.isPython) return [this.stringIn(bringsIn?.getChild('String')) ?? []].flat();
    const module = /from\s+([\w.]+)/.exec(this.text(bringsIn))?.[1]?.replaceAll('.', '/');
    return module === undefined ? [name] : [`${module}/${name}`, module];
  }

  private makesServer(call: SyntaxNode): boolean {
    const callee = calleeOf(call);
    const name = (callee && this.nameOf(callee)) ?? '';
    return (
      SERVER.test(name) || (name === 'Server' && /^(?:node:)?http[s2]?$/.test(this.packageOf(callee) ?? ''))
    );
  }

  /** The package that something was taken or made from, whatever it is called here: `require('express')()`. */
  private packageOf(
    given: SyntaxNode | null | undefined,
    passed: readonly string[] = [],
  ): string | undefined {
    const node = unwrapped(given ?? null);
    if (!node || this.isPython) return undefined;
    if (node.name === 'VariableName') {
      const name = this.text(node);
      if (passed.includes(name)) return undefined;
      const found = this.definitions.get(name) ?? [];
      return found.map((one) => this.packageOf(originOf(one), [...passed, name])).find(Boolean);
    }
    if (/^(?:ImportDeclaration|DynamicImport)$/.test(node.name))
      return this.stringIn(node.getChild('String'));
    if (node.name === 'AwaitExpression') return this.packageOf(node.lastChild, passed);
    if (node.name === 'CallExpression' && this.text(node.firstChild!) === 'require')
      return this.stringIn(this.argumentsOf(node)[0]);
    return /^(?:MemberExpression|CallExpression|NewExpression)$/.test(node.name)
      ? this.packageOf(calleeOf(node), passed)
      : undefined;
  }

  /** Whether the module hands out what answers requests: platforms call whatever each file of some folders does. */
  answers(methods: readonly string[]): boolean {
    if (this.isPython) return this.placesByHand(methods).length > 0;
    const isCalled = this.handedOut().some((given) => !DATA.test(given.name) || this.isHandler(given));
    return this.exports(methods) || (isCalled && this.takes(methods));
  }

  /** Where code without a framework looks at each request by itself. */
  private placesByHand(methods: readonly string[]): SyntaxNode[] {
    const all = this.tree.topNode;
    if (this.isPython)
      return this.nodes('FunctionDefinition').filter((one) =>
        methods.some((method) => this.text(one.getChild('VariableName')!) === `do_${method}`),
      );
    const isAsked =
      this.nodes('CallExpression').some((call) => this.makesServer(call)) ||
      this.handedOut().some((given) => this.isHandler(given));
    return isAsked && this.takes(methods) ? [all] : [];
  }

  /** Any method is taken unless one is asked for. Whoever answers OPTIONS apart goes on to answer the others. */
  private takes(methods: readonly string[]): boolean {
    const compared = this.comparesWith(this.tree.topNode, 'method').flatMap(
      (node) => this.stringIn(node) ?? [],
    );
    const asked = compared.filter((method) => /^[A-Z]+$/.test(method));
    return (
      asked.every((method) => /^(?:OPTIONS|HEAD)$/.test(method)) ||
      asked.some((method) => methods.includes(method))
    );
  }

  /** What stands behind `export default` or `module.exports =`. */
  private handedOut(): SyntaxNode[] {
    const exported = this.nodes('ExportDeclaration').map((node) => node.getChild('default')?.nextSibling);
    const assigned = this.nodes('AssignmentExpression')
      .filter(({ firstChild }) => this.text(firstChild!) === 'module.exports')
      .map(({ lastChild }) => lastChild);
    return [...exported, ...assigned].flatMap((node) => {
      const given = unwrapped(node ?? null);
      if (given?.name !== 'VariableName') return given ?? [];
      const name = this.text(given);
      const isIt = (one: SyntaxNode) => this.text(one.getChild('VariableDefinition') ?? one) === name;
      const found = [...this.valuesOf(name), ...this.nodes('FunctionDeclaration').filter(isIt)];
      // It may come from another file.
      return found.length > 0 ? found : given;
    });
  }

  /** `{ fetch(request) { … } }`, or a function of a request and the response that it answers with. */
  private isHandler(given: SyntaxNode): boolean {
    if (given.name === 'ObjectExpression') return this.settingIn(given, 'fetch') !== undefined;
    const [, response, ...more] = given.getChild('ParamList')?.getChildren('VariableDefinition') ?? [];
    if (!response || more.length > 0) return false;
    return this.nodesIn(given, 'CallExpression').some(
      ({ firstChild }) =>
        this.rootOf(firstChild!) === this.text(response) &&
        /^(?:end|json|send)$/.test(this.nameOf(firstChild!) ?? ''),
    );
  }

  /** What something by one of these names is compared with there, be it to answer it or to refuse all else. */
  private comparesWith(place: SyntaxNode, ...names: string[]): SyntaxNode[] {
    const isOne = (node: SyntaxNode | null) =>
      node !== null && names.includes(this.nameOf(node) ?? '') && !OF_PAGE.test(this.text(node));
    const compared = this.nodesIn(place, 'BinaryExpression').flatMap((node) => {
      const [left, right] = [node.firstChild, node.lastChild];
      if (!right || !/^[!=]==?$/.test(this.text(node.getChild('CompareOp') ?? right))) return [];
      return isOne(left) ? right : isOne(right) ? left! : [];
    });
    const chosen = this.nodesIn(place, 'SwitchStatement').flatMap((node) => {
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

  /** Whatever makes requests is written the same way, so an object has to be known as one that answers them. */
  private isRouter(given: SyntaxNode): boolean {
    const node = unwrapped(given)!;
    if (node.name === 'NewExpression' || node.name === 'CallExpression') {
      const callee = calleeOf(node);
      if (!callee) return false;
      const from = this.packageOf(callee) ?? '';
      // In a chain, each call gives back what it was made on.
      return (
        ROUTER.test(this.nameOf(callee) ?? '') ||
        (!OF_THIS_APP.test(from) && ROUTER.test(from)) ||
        (callee.name === 'MemberExpression' && this.isRouter(callee.firstChild!))
      );
    }
    const name = this.nameOf(node) ?? '';
    const isKnown = this.served.has(name) || this.meanings.get(name)?.includes('router');
    if (node.name === 'VariableName' && isKnown) return true;
    const made = this.valuesOf(name);
    return made.length > 0 && node.name === 'VariableName'
      ? made.some((value) => this.isRouter(value))
      : ROUTER.test(name);
  }
}

/** What is called, also by `new`; of `a.b`, the `a`. */
const calleeOf = ({ name, firstChild }: SyntaxNode) =>
  unwrapped((name === 'NewExpression' ? firstChild?.nextSibling : firstChild) ?? null);

/** What a name is given or brought in by, also where it is one of several. */
function originOf(definition: SyntaxNode): SyntaxNode | null {
  let at = definition;
  while (/^(?:PatternProperty|ObjectPattern|ImportGroup)$/.test(at.parent?.name ?? '')) at = at.parent!;
  if (at.parent?.name === 'ImportDeclaration') return at.parent;
  let value = at.parent?.name === 'VariableDeclaration' ? at.nextSibling : null;
  while (value && value.name !== 'Equals' && value.name !== ',') value = value.nextSibling;
  return value?.name === 'Equals' ? value.nextSibling : null;
}

export interface ServedRoute {
  /** Without the slashes around it. */
  path: string;
  /** The variable of the router that has it, where that is known. */
  on?: string;
}

export interface Mount {
  at: string;
  router: string;
  /** The modules that the router may come from; none for one of this file. */
  from: readonly string[];
  /** What it hangs below. */
  on?: string;
}

/** Pieces of a path as one, without the slashes around it. */
export const joined = (...pieces: string[]) =>
  pieces
    .map((piece) => piece.replace(/^\/+|\/+$/g, ''))
    .filter(Boolean)
    .join('/');

/** What its makers and everybody's examples call something that answers requests. */
const ROUTER = /^(?!.*mock).*(?:app|router|routes|server|express|fastify|hono|koa|polka|elysia|restify)$/i;
/** A module of its own, whose name says nothing of what it hands out. */
const OF_THIS_APP = /^(?:[./~]|@\/)/;
/** Where a page is, which is no request. */
const OF_PAGE = /^(?:window\.)?location\b/;
/** Where Django looks for the paths of a module. */
const URLS = 'urlpatterns';
const MOUNTS = /^(?:use|route|register|mount|include_router|register_blueprint)$/;
/** What begins to listen, with the function that answers. */
const SERVER = /^(?:createServer|serve)$/;
/** None of these answers anything. */
const DATA = /^(?:ObjectExpression|ArrayExpression|String|TemplateString|Number|BooleanLiteral|null)$/;
