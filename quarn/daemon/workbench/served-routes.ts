import { joined, type Mount, RouteReader } from './route-reader';

interface CodeFile {
  path: string;
  code: string;
}

/**
 * Where the routes of an app are reached: a router answers below whatever it hangs on, which is mostly said in another file.
 */
export class ServedRoutes {
  private readonly readers = new Map<CodeFile, RouteReader>();

  constructor(private readonly files: readonly CodeFile[]) {}

  /** The file that answers a path by one of these methods. */
  find(path: string, methods: readonly string[]): string | undefined {
    const wanted = joined(path);
    const last = wanted.split('/').at(-1) ?? '';
    // Reading code takes its time: only what names the end of the path is looked at, and what hangs below that.
    const about = new Set(this.files.filter(({ code }) => code.includes(last)));
    for (const file of about) {
      const isReached = this.read(file)
        .routes(methods)
        .some((route) => this.basesOf(file, route.on).some((base) => joined(base, route.path) === wanted));
      if (isReached) return file.path;
      for (const { from } of this.read(file).mounts())
        for (const other of this.files) if (isModule(other, from)) about.add(other);
    }
    return undefined;
  }

  /** A file that may answer a path, where it can't be told what by. */
  mayServe(path: string, methods: readonly string[]): string | undefined {
    const wanted = joined(path);
    const last = wanted.split('/').at(-1) ?? '';
    const mayEnd = (told: string) => told !== '' && (wanted === told || wanted.endsWith(`/${told}`));
    return this.files.find((file) => file.code.includes(last) && this.read(file).untold(methods).some(mayEnd))
      ?.path;
  }

  private read(file: CodeFile): RouteReader {
    const known = this.readers.get(file) ?? new RouteReader(file.path, file.code);
    this.readers.set(file, known);
    return known;
  }

  /** The paths below which a router answers. `passed` keeps routers that hang on each other from leading on for ever. */
  private basesOf(file: CodeFile, router: string | undefined, passed: readonly string[] = []): string[] {
    const place = `${file.path} ${router}`;
    if (passed.includes(place)) return [];
    const own = router === undefined ? '' : this.read(file).baseOf(router);
    const below = (at: CodeFile, mounts: readonly Mount[]) =>
      mounts.flatMap((mount) =>
        this.basesOf(at, mount.on, [...passed, place]).map((base) => joined(base, mount.at, own)),
      );
    const here = this.read(file)
      .mounts()
      .filter((mount) => mount.router === router && mount.from.length === 0);
    if (here.length > 0) return below(file, here);
    const name = /([^/\\]+?)(?:[/\\]index)?\.\w+$/.exec(file.path)?.[1] ?? '';
    const elsewhere = this.files
      .filter((other) => other !== file && other.code.includes(name) && HANGS.test(other.code))
      .flatMap((other) =>
        below(
          other,
          this.read(other)
            .mounts()
            .filter(({ from }) => isModule(file, from)),
        ),
      );
    return elsewhere.length > 0 ? elsewhere : [own];
  }
}

const HANGS = /\b(?:use|route|register|mount|include|include_router|register_blueprint)\s*\(/;

/** Whether a file is a module that code names, be it from where that stands or from the top of the app. */
function isModule({ path }: CodeFile, from: readonly string[]): boolean {
  const own = path.replaceAll('\\', '/').replace(/\.\w+$/, '');
  return from.some((named) => {
    const name = named.replace(/^(?:\.{1,2}\/|[@~]\/|\/)+/, '').replace(/\.[cm]?[jt]sx?$/, '');
    return name !== '' && [name, `${name}/index`].some((one) => own.endsWith(`/${one}`));
  });
}
