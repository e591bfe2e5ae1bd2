import { pathOfLink } from '@/src/components/common/markdown-text.pure';

/**
 * A page of this computer with the files beside it written into it, so that it looks right wherever its text goes.
 * Only what it names in quotes and by a path of its own: nothing is fetched from the web.
 */
export type ReferenceRole = 'style' | 'script' | 'media';

const MOST_REFERENCES = 24;
/** Longer content stays out: it would only make the page slow. */
export const MOST_INLINED = 4 * 1024 * 1024;

// Up to the next bracket at most, so that a file full of "<link" can't keep the window busy.
const LINK = /<link\b[^<>]{0,4000}>/gi;
const SCRIPT = /<script\b[^<>]{0,4000}>\s{0,4000}<\/script\s{0,99}>/gi;
const IMAGE = /<img\b[^<>]{0,4000}>/gi;

/** The value of an attribute in quotes; "data-src" is none of its business. */
function attributeOf(tag: string, name: string): string | undefined {
  const found = new RegExp(`(?<![\\w-])${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(tag);
  return found?.[1] ?? found?.[2];
}

/** Two slashes begin the address of another server. */
const isOwnPath = (reference: string) =>
  reference.trim() !== '' && !/^(?:#|[\\/]{2}|[a-z][a-z0-9+.-]*:)/i.test(reference.trim());

const isStylesheet = (tag: string) => /stylesheet/i.test(attributeOf(tag, 'rel') ?? '');

/** What the page refers to beside itself, each once and with the role it first has. */
export function referencesOf(page: string): Map<string, ReferenceRole> {
  const found = new Map<string, ReferenceRole>();
  const add = (reference: string | undefined, role: ReferenceRole) => {
    if (reference === undefined || !isOwnPath(reference) || found.has(reference)) return;
    if (found.size < MOST_REFERENCES) found.set(reference, role);
  };
  for (const [tag] of page.matchAll(LINK)) if (isStylesheet(tag)) add(attributeOf(tag, 'href'), 'style');
  for (const [tag] of page.matchAll(SCRIPT)) add(attributeOf(tag, 'src'), 'script');
  for (const [tag] of page.matchAll(IMAGE)) add(attributeOf(tag, 'src'), 'media');
  return found;
}

/**
 * Where a reference of the page at `path` lies; "my%20styles.css?v=2" names "my styles.css". One that begins at the root
 * is written for a server that shows the page's folder, and leads to nothing above it.
 */
export function resolveReference(path: string, reference: string): string {
  const end = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'));
  const base = end > 0 ? path.slice(0, end) : '';
  const parts = base.split(/[\\/]/).filter(Boolean);
  const top = reference.trim().startsWith('/') ? parts.length : 0;
  for (const segment of pathOfLink(reference.trim()).split(/[\\/]/)) {
    if (segment === '..') parts.splice(Math.max(top, parts.length - 1));
    else if (segment && segment !== '.') parts.push(segment);
  }
  const separator = base.includes('\\') && !base.includes('/') ? '\\' : '/';
  const [root] = /^[\\/]*/.exec(base)!;
  return root + parts.join(separator);
}

/** The page with the contents in place of what it refers to; what was not read stays as it is. */
export function inlineReferences(page: string, contents: ReadonlyMap<string, string>): string {
  if (contents.size === 0) return page;
  const roles = referencesOf(page);
  const contentOf = (reference: string | undefined, role: ReferenceRole) =>
    reference !== undefined && roles.get(reference) === role ? contents.get(reference) : undefined;
  return page
    .replace(LINK, (tag) => {
      const style = isStylesheet(tag) ? contentOf(attributeOf(tag, 'href'), 'style') : undefined;
      return style === undefined ? tag : `<style>${style.replace(/<\/style/gi, '<\\/style')}</style>`;
    })
    .replace(SCRIPT, (tag) => {
      const script = contentOf(attributeOf(tag, 'src'), 'script');
      if (script === undefined) return tag;
      const type = attributeOf(tag, 'type');
      const opening = type === undefined ? '<script>' : `<script type="${type.replaceAll('"', '&quot;')}">`;
      return `${opening}${script.replace(/<\/script/gi, '<\\/script')}</script>`;
    })
    .replace(IMAGE, (tag) => {
      const picture = contentOf(attributeOf(tag, 'src'), 'media');
      if (picture === undefined) return tag;
      return tag.replace(/(?<![\w-])src\s*=\s*(?:"[^"]*"|'[^']*')/i, () => `src="${picture}"`);
    });
}
