import { createCodec } from './codec';

/** What a page's preload is told about its window. */
export interface PageSetup {
  platform: string;
  argv: string[];
  versions: Record<string, string>;
}

/** A request or message of a page, as it reaches the process. "files" asks where held files lie. */
export interface PageMessage {
  kind: 'invoke' | 'send' | 'files';
  id: number;
  channel: string;
  args: unknown[];
}

/** What the process delivers to a page. */
export type PageDelivery =
  | { kind: 'push'; channel: string; args: unknown[] }
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'refusal'; id: number; message: string };

/** The function through which a page's main frame reaches the process. */
export const BINDING = '__desktopSend';
/** Where the process delivers answers and pushes. */
export const DELIVER = '__desktopDeliver';

type Preload = (require: (name: string) => unknown, process: object, module: object, exports: object) => void;

/**
 * Runs in every page before its own scripts, as text. It gives the preload the modules it requires
 * and places what the preload exposes on the page's global object. A preload shares the page's
 * world here; only the functions it exposes can be reached from there.
 */
function bootstrap(
  codec: ReturnType<typeof createCodec>,
  names: { binding: string; deliver: string },
  setup: PageSetup,
  preload: Preload,
) {
  const world = globalThis as unknown as Record<string, unknown>;
  const post = world[names.binding] as (text: string) => void;
  delete world[names.binding];
  if (window !== window.top) return;

  type Listener = (event: object, ...args: unknown[]) => void;
  const listeners = new Map<string, Listener[]>();
  const waiting = new Map<number, { done(value: unknown): void; fail(error: Error): void }>();
  let lastId = 0;

  const deliver = (text: string) => {
    const message = codec.decode(text) as PageDelivery;
    if (message.kind === 'push') {
      for (const listener of [...(listeners.get(message.channel) ?? [])]) listener({}, ...message.args);
      return;
    }
    const call = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === 'answer') call?.done(message.value);
    else call?.fail(new Error(message.message));
  };
  deliver.files = [] as File[];
  Object.defineProperty(world, names.deliver, { value: deliver });

  const ask = (kind: 'invoke' | 'files', channel: string, args: unknown[]) =>
    new Promise((done, fail) => {
      const id = ++lastId;
      post(codec.encode({ kind, id, channel, args }));
      waiting.set(id, { done, fail });
    });

  const ipcRenderer = {
    invoke: (channel: string, ...args: unknown[]) => ask('invoke', channel, args),
    send: (channel: string, ...args: unknown[]) => {
      post(codec.encode({ kind: 'send', id: 0, channel, args }));
    },
    on: (channel: string, listener: Listener) => {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    once: (channel: string, listener: Listener) => {
      const once: Listener = (...args) => {
        ipcRenderer.removeListener(channel, once);
        listener(...args);
      };
      return ipcRenderer.on(channel, once);
    },
    removeListener: (channel: string, listener: Listener) => {
      const kept = [...(listeners.get(channel) ?? [])];
      const index = kept.lastIndexOf(listener);
      if (index >= 0) kept.splice(index, 1);
      listeners.set(channel, kept);
      return ipcRenderer;
    },
    off: (channel: string, listener: Listener) => ipcRenderer.removeListener(channel, listener),
    removeAllListeners: (channel: string) => {
      listeners.delete(channel);
      return ipcRenderer;
    },
  };

  const freeze = (value: unknown): unknown => {
    if (value !== null && typeof value === 'object') Object.values(Object.freeze(value)).forEach(freeze);
    return value;
  };
  const contextBridge = {
    exposeInMainWorld: (name: string, api: unknown) => {
      if (name in world) throw new Error(`Cannot bind an API on top of an existing property: ${name}`);
      Object.defineProperty(world, name, { value: freeze(api), enumerable: true });
    },
  };

  // Only the process can learn where a file lies, and a page asks without waiting. So the event that
  // brings files in is held back until their paths are known.
  const paths = new Map<string, string>();
  const keyOf = ({ name, size, lastModified }: File) => `${lastModified}/${size}/${name}`;
  const holdFiles = async (event: Event) => {
    const { dataTransfer } = event as DragEvent;
    const target = event.target as HTMLInputElement;
    const files = [...((event.type === 'drop' ? dataTransfer?.files : target.files) ?? [])];
    if (files.every((file) => paths.has(keyOf(file)))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // They are told only while the event lasts.
    const entries = [...(dataTransfer?.items ?? [])].map((item) => item.webkitGetAsEntry());
    deliver.files = files;
    const found = (await ask('files', '', [files.length])) as string[];
    files.forEach((file, index) => {
      paths.set(keyOf(file), found[index] ?? '');
    });
    if (event.type !== 'drop') {
      target.dispatchEvent(new Event(event.type, { bubbles: true }));
      return;
    }
    const again = new DataTransfer();
    for (const file of files) again.items.add(file);
    const items = [...again.items];
    items.forEach((item, index) => {
      item.webkitGetAsEntry = () => entries[index] ?? null;
    });
    Object.defineProperty(again, 'items', { value: items });
    const { clientX, clientY } = event as DragEvent;
    const place = { clientX, clientY, bubbles: true, cancelable: true };
    target.dispatchEvent(new DragEvent('drop', { ...place, dataTransfer: again }));
  };
  for (const type of ['drop', 'input', 'change']) addEventListener(type, holdFiles, { capture: true });
  const webUtils = { getPathForFile: (file: File) => paths.get(keyOf(file)) ?? '' };

  const modules: Record<string, unknown> = { electron: { contextBridge, ipcRenderer, webUtils } };
  const require = (name: string) => {
    if (name in modules) return modules[name];
    throw new Error(`module not found: ${name}`);
  };
  const module = { exports: {} };
  const chrome = /Chrome\/([\d.]+)/.exec(navigator.userAgent)?.[1] ?? '';
  const versions = { ...setup.versions, chrome };
  try {
    preload(require, { ...setup, versions, env: {}, type: 'renderer' }, module, module.exports);
  } catch (error) {
    console.error('The preload of this window failed:', error);
  }
}

/** The text that a page evaluates before its own scripts. */
export function bootstrapScript(setup: PageSetup, preloadSource: string): string {
  const names = JSON.stringify({ binding: BINDING, deliver: DELIVER });
  // On a line of its own, so that a comment at the preload's end can't swallow what follows.
  const preload = `function (require, process, module, exports) {\n${preloadSource}\n}`;
  return `(${bootstrap})((${createCodec})(), ${names}, ${JSON.stringify(setup)}, ${preload});`;
}
