import type {
  DesignEdit,
  ElementPatch,
  FromFrame,
  InspectedNode,
  LayerNode,
  PointedElement,
  ToFrame,
} from '@/common/design/frame-messages';
import type { PageOutline } from '@/common/design/page-outline.pure';

type Message<T> = T extends unknown ? Omit<T, 'nonce'> : never;

/** What an element was like before it was changed. */
interface Baseline {
  style: string | null;
  inline: Record<string, string>;
  computed: Record<string, string>;
  /** Null where elements stand in it, which nobody replaces by text. */
  text: string | null;
  fingerprint: string;
  attrs: Record<string, string | null>;
}

interface Outline {
  frame: HTMLElement;
  element: Element | null;
}

/**
 * Runs inside a framed page: tells the app around it which elements there are and which one is clicked, and applies and
 * remembers changes. It is sent there as text, so it uses nothing from outside itself but its arguments.
 */
export function inspectPage(nonce: string, reported: readonly string[], shown: PageOutline): void {
  const MARK = 'data-bm-inspector';
  const MOST_LEVELS = 24;
  const MOST_NODES = 2000;
  const MOST_IN_PATH = 12;
  const LONGEST_SELECTOR = 200;
  const LONGEST_TEXT = 4000;
  const LONGEST_VALUE = 2000;
  const UNSEEN = /^(?:base|head|link|meta|noscript|script|style|template|title)$/;
  const WITHOUT_CONTENT = /^(?:area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/;
  const TAKEN_EVENTS = ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click', 'auxclick', 'dblclick'];

  const page = window as unknown as { __bmInspector?: object; CSS: typeof CSS };
  if (page.__bmInspector) return;
  const root = document.documentElement;

  const post = (message: Message<FromFrame>) => {
    try {
      window.parent.postMessage({ ...message, nonce }, '*');
    } catch {
      // The app around it has gone.
    }
  };

  /** A form would answer with its field of that name, such as "children" when somebody books a journey. */
  const read = <K extends keyof HTMLElement>(element: Element, key: K): HTMLElement[K] =>
    Reflect.get(Object.getPrototypeOf(element), key, element);
  const tagOf = (element: Element) => read(element, 'localName').toLowerCase();
  const parentOf = (element: Element) => read(element, 'parentElement');
  const childrenOf = (element: Element) =>
    [...read(element, 'children')].filter((child) => !child.hasAttribute(MARK));

  const idOf = (element: Element): string | null => {
    const way: number[] = [];
    let at = element;
    while (at !== root) {
      const parent = parentOf(at);
      if (!parent) return null;
      way.unshift(childrenOf(parent).indexOf(at));
      at = parent;
    }
    return way.join('.');
  };
  const byId = (id: string): Element | undefined =>
    id === ''
      ? root
      : id.split('.').reduce<Element | undefined>((at, place) => at && childrenOf(at)[Number(place)], root);

  const inOneLine = (text: string) => text.replace(/\s+/g, ' ').trim();
  const textOf = (element: Element) => {
    const own = [...read(element, 'childNodes')].filter(({ nodeType }) => nodeType === 3);
    return inOneLine(own.map(({ nodeValue }) => nodeValue).join('')).slice(0, 200);
  };
  const holdsOnlyText = (element: Element) =>
    childrenOf(element).length === 0 && !WITHOUT_CONTENT.test(tagOf(element));
  const visibleText = (element: Element) =>
    childrenOf(element).length === 0
      ? textOf(element)
      : inOneLine(read(element, 'innerText') ?? read(element, 'textContent') ?? '');
  const showsBlanks = (element: Element) => getComputedStyle(element).whiteSpace.startsWith('pre');
  /**
   * As one reads it and may write it anew: blanks around it and line breaks count only where the page shows them. One that
   * holds its neighbours together is a character like any other.
   */
  const asRead = (element: Element, text: string) =>
    showsBlanks(element) ? text : text.replace(/[ \t\n\f\r]+/g, ' ').replace(/^ | $/g, '');
  /** The blanks around a word part it from the next one, and those around a paragraph align it in its file. */
  const asWritten = (element: Element, text: string, first: string) => {
    const [, before = '', after = ''] = /^([ \t\n\f\r]*).*?([ \t\n\f\r]*)$/s.exec(first) ?? [];
    return text === '' || showsBlanks(element) ? text : before + text + after;
  };
  /** What people who don't see it are told, or are to write there. */
  const nameOf = (element: Element) =>
    ['aria-label', 'alt', 'placeholder'].map((name) => element.getAttribute(name)?.trim()).find(Boolean) ??
    '';
  /** All of its words, also the bold ones and those after a line break, but not the lists and choices below it. */
  const sentenceOf = (element: Element): string =>
    [...read(element, 'childNodes')]
      .map((node) => {
        if (node.nodeType === 3) return node.nodeValue;
        if (node.nodeType !== 1) return '';
        const child = node as Element;
        const isWithin = tagOf(child) !== 'br' && getComputedStyle(child).display.startsWith('inline');
        return isWithin ? sentenceOf(child) : ' ';
      })
      .join('');
  const labelOf = (element: Element) => {
    const id = element.getAttribute('id');
    // What only holds sentences has none of its own.
    const text = textOf(element) && inOneLine(sentenceOf(element));
    return (text || nameOf(element) || (id ? `#${id}` : '')).slice(0, 60);
  };

  const computedOf = (element: Element) => {
    const style = getComputedStyle(element);
    return Object.fromEntries(reported.map((name) => [name, style.getPropertyValue(name)]));
  };
  const inlineOf = (element: Element) => {
    const style = read(element, 'style');
    const written = (name: string) =>
      style.getPropertyValue(name) + (style.getPropertyPriority(name) && ' !important');
    return Object.fromEntries([...(style ?? [])].map((name) => [name, written(name)]));
  };
  const boxOf = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return { x, y, width, height };
  };

  const readTree = () => {
    let count = 0;
    let truncated = false;
    const layerOf = (element: Element, id: string, level: number): LayerNode => {
      count++;
      const elements = childrenOf(element);
      const children: LayerNode[] = [];
      elements.forEach((child, place) => {
        if (UNSEEN.test(tagOf(child))) return;
        if (level === MOST_LEVELS || count >= MOST_NODES) truncated = true;
        else children.push(layerOf(child, id ? `${id}.${place}` : String(place), level + 1));
      });
      return { id, tag: tagOf(element), label: labelOf(element), leaf: elements.length === 0, children };
    };
    return { tree: layerOf(root, '', 0), truncated };
  };

  const describe = (element: Element): InspectedNode => {
    const path: InspectedNode['path'] = [];
    for (let at: Element | null = element; at && path.length < MOST_IN_PATH; at = parentOf(at)) {
      path.unshift({ id: idOf(at) ?? '', tag: tagOf(at), label: labelOf(at) });
    }
    const attrs = [...read(element, 'attributes')].filter(({ name }) => name !== MARK);
    const own = holdsOnlyText(element) ? asRead(element, read(element, 'textContent') ?? '') : null;
    // What is changed is written back as a whole, so it is only offered as a whole.
    const editableText = own !== null && own.length <= LONGEST_TEXT;
    return {
      id: idOf(element) ?? '',
      tag: tagOf(element),
      text: editableText ? own : visibleText(element).slice(0, 200),
      editableText,
      rect: boxOf(element),
      attrs: Object.fromEntries(attrs.map(({ name, value }) => [name, value.slice(0, LONGEST_VALUE)])),
      styles: computedOf(element),
      inline: inlineOf(element),
      path,
    };
  };

  /** The shortest way down that is the element's alone, from the nearest ancestor with a name of its own. */
  const selectorOf = (element: Element) => {
    const steps: string[] = [];
    for (let at: Element | null = element; at && at !== root; at = parentOf(at)) {
      const id = at.getAttribute('id');
      const byName = id ? `#${page.CSS.escape(id)}` : '';
      if (byName && document.querySelectorAll(byName).length === 1) {
        steps.unshift(byName);
        break;
      }
      const tag = tagOf(at);
      const parent = parentOf(at);
      const alike = parent ? childrenOf(parent).filter((child) => tagOf(child) === tag) : [];
      const place = alike.length > 1 ? `:nth-of-type(${alike.indexOf(at) + 1})` : '';
      // Its class is what one finds it by in the code.
      const style = /^\s*([a-z][\w-]*)(?:\s|$)/i.exec(at.getAttribute('class') ?? '')?.[1];
      steps.unshift(tag + (style ? `.${style}` : '') + place);
    }
    while (steps.length > 1 && steps.join(' > ').length > LONGEST_SELECTOR) steps.shift();
    return steps.join(' > ') || tagOf(element);
  };

  /** What the development build of a React app knows of an element. In a published one, names are cut to letters. */
  const originOf = (element: Element): Pick<PointedElement, 'component' | 'src' | 'built'> => {
    for (let at: Element | null = element; at; at = parentOf(at)) {
      const key = Object.keys(at).find((name) => name.startsWith('__reactFiber$'));
      const fiber = key && Reflect.get(at, key);
      if (!fiber) continue;
      if (!('_debugOwner' in fiber)) break;
      const type = fiber._debugOwner?.type;
      const made = type?.render ?? type?.type ?? type;
      const source = at === element && fiber._debugSource;
      // Below the message and React's own function stands whoever called it.
      const caller = at === element && String(fiber._debugStack?.stack).split('\n')[2];
      return {
        component: type?.displayName || made?.displayName || made?.name || fiber._debugOwner?.name || null,
        src: source ? `${source.fileName}:${source.lineNumber}:${source.columnNumber ?? 1}` : null,
        // What the app's server drew has its place there, which React writes in a way of its own.
        built:
          (caller && /https?:\/\/[^\s()]+:\d+:\d+|about:\/\/React\/.+:\d+:\d+/.exec(caller)?.[0]) || null,
      };
    }
    return { component: null, src: null, built: null };
  };

  // What is pointed at and what is selected, drawn over the page.
  const addOutline = (background: string): Outline => {
    const frame = document.createElement('div');
    frame.setAttribute(MARK, '');
    frame.style.cssText = `all: initial; display: none; position: fixed; box-sizing: border-box; z-index: 2147483647;
      pointer-events: none; border: 2px solid #2f6bff; border-radius: 3px; background: ${background};`;
    root.append(frame);
    return { frame, element: null };
  };
  const hovered = addOutline('rgba(47, 107, 255, 0.12)');
  const selected = addOutline('transparent');
  const outline = (which: Outline, element: Element | null) => {
    which.element = element?.isConnected ? element : null;
    const { style } = which.frame;
    style.display = which.element ? 'block' : 'none';
    if (!which.element) return;
    const { x, y, width, height } = boxOf(which.element);
    Object.assign(style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
  };
  const outlineAgain = () => {
    outline(hovered, hovered.element);
    outline(selected, selected.element);
  };

  const select = (element: Element, again?: true) => {
    outline(selected, element);
    post({ type: 'bm-inspect:select', node: describe(element), ...(again && { again }) });
    if (again) return;
    post({
      type: 'bm-canvas:select',
      ...originOf(element),
      selector: selectorOf(element),
      tag: tagOf(element),
      text: visibleText(element) || nameOf(element),
      rect: boxOf(element),
    });
  };

  let selecting = false;
  const take = (event: Event) => {
    const element = event.target as Element;
    if (!selecting || element.nodeType !== 1) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // What is disabled never hears of a click.
    if (event.type === (element.closest(':disabled') ? 'pointerup' : 'click')) select(element);
  };
  for (const type of TAKEN_EVENTS) window.addEventListener(type, take, true);
  window.addEventListener(
    'pointermove',
    ({ target }) => selecting && outline(hovered, target as Element),
    true,
  );
  root.addEventListener('pointerleave', () => outline(hovered, null));
  window.addEventListener('scroll', outlineAgain, true);
  // A picture has its size once it is there, and moves what is below it.
  document.addEventListener('load', outlineAgain, true);
  window.addEventListener('resize', outlineAgain);

  const changed = new Map<Element, Baseline>();

  const patch = (element: Element, { styles = {}, text, attrs = {} }: ElementPatch) => {
    const before = changed.get(element) ?? {
      style: element.getAttribute('style'),
      inline: inlineOf(element),
      computed: computedOf(element),
      text: holdsOnlyText(element) ? read(element, 'textContent') : null,
      fingerprint: textOf(element),
      attrs: {},
    };
    changed.set(element, before);
    const was = describe(element);
    const style = read(element, 'style');
    /** Taking a change back names the value as it was told, which was cut where it is long. */
    const whole = (value: string, first?: string | null) =>
      first?.slice(0, LONGEST_VALUE) === value ? first : value;
    for (const [name, given] of Object.entries(styles)) {
      const value = whole(given, before.inline[name]);
      const plain = value.replace(/\s*!important\s*$/i, '');
      const put = () => style.setProperty(name, plain, plain === value ? '' : 'important');
      put();
      // What it looks like by itself needn't be written down.
      if (value && value === before.computed[name] && !(name in before.inline)) {
        style.removeProperty(name);
        if (getComputedStyle(element).getPropertyValue(name) !== value) put();
      }
    }
    if (text !== undefined && holdsOnlyText(element)) {
      const first = before.text ?? '';
      element.textContent = asRead(element, first) === text ? first : asWritten(element, text, first);
    }
    for (const [name, given] of Object.entries(attrs)) {
      if (!(name in before.attrs)) before.attrs[name] = element.getAttribute(name);
      const value = whole(given, before.attrs[name]);
      if (value) element.setAttribute(name, value);
      else element.removeAttribute(name);
    }
    outlineAgain();
    post({ type: 'bm-inspect:patched', before: was, node: describe(element) });
  };

  const editOf = ([element, before]: [Element, Baseline]): DesignEdit[] => {
    const nodeId = element.isConnected ? idOf(element) : null;
    if (nodeId === null) return [];
    const text = read(element, 'textContent') ?? '';
    const attrs = Object.entries(before.attrs)
      .filter(([name, value]) => element.getAttribute(name) !== value)
      .map(([name]) => [name, element.getAttribute(name) ?? '']);
    const difference = {
      ...(JSON.stringify(inlineOf(element)) !== JSON.stringify(before.inline) && {
        style: element.getAttribute('style') ?? '',
      }),
      ...(before.text !== null && text !== before.text && { text }),
      ...(attrs.length > 0 && { attrs: Object.fromEntries(attrs) }),
    };
    return Object.keys(difference).length > 0
      ? [{ nodeId, tag: tagOf(element), originalText: before.fingerprint, ...difference }]
      : [];
  };

  const putBack = (element: Element, before: Baseline) => {
    const attrs = { ...before.attrs, style: before.style };
    for (const [name, value] of Object.entries(attrs)) {
      if (value === null) element.removeAttribute(name);
      else element.setAttribute(name, value);
    }
    if (before.text !== null && read(element, 'textContent') !== before.text) {
      element.textContent = before.text;
    }
  };

  const answer = (message: ToFrame) => {
    switch (message.type) {
      case 'bm-inspect:mode':
        selecting = message.mode === 'inspect';
        if (selecting) return;
        outline(hovered, null);
        outline(selected, null);
        return;
      case 'bm-inspect:pick':
      case 'bm-inspect:patch': {
        const element = byId(message.nodeId);
        // That comes from beside the page. Not every browser tells a frame that the pointer has left.
        outline(hovered, null);
        if (!element) return;
        if (message.type === 'bm-inspect:patch') return patch(element, message);
        if (!message.again) element.scrollIntoView({ block: 'nearest' });
        return select(element, message.again);
      }
      case 'bm-inspect:collect':
        return post({ type: 'bm-inspect:edits', edits: [...changed].flatMap(editOf), asked: message.asked });
      case 'bm-inspect:saved':
        for (const element of message.nodeIds.map(byId)) if (element) changed.delete(element);
        return;
      case 'bm-inspect:reset':
        for (const [element, before] of changed) putBack(element, before);
        changed.clear();
        outlineAgain();
        post({ type: 'bm-inspect:reset-done' });
    }
  };
  window.addEventListener('message', ({ data, source }) => {
    if (source !== window.parent || data?.nonce !== nonce) return;
    try {
      answer(data);
    } catch {
      // Of another shape than any message of ours.
    }
  });

  page.__bmInspector = { idOf, byId, textOf };
  post({
    type: 'bm-inspect:ready',
    title: document.title,
    ...readTree(),
    size: { width: root.scrollWidth, height: root.scrollHeight },
    outline: shown,
  });
}
