import type { DesignPage } from '@/common/design/design-records';

/** Reads the same whether a link or a file name says it: no leading slash, nothing encoded. */
function plainPath(path: string): string {
  let plain = path.trim();
  try {
    plain = decodeURIComponent(plain);
  } catch {
    // A "%" that stands for itself.
  }
  return plain.replace(/^\/+/, '');
}

const lastOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);

/**
 * The page on the board that a link of another page leads to. Links know only the folder that their page is served
 * from, so the nearest match that is the only one of its kind is taken.
 */
export function pageForLink(path: string, pages: readonly DesignPage[]): DesignPage | undefined {
  const wanted = plainPath(path);
  if (!wanted) return undefined;
  const targets = pages
    .filter(({ kind }) => kind === 'page')
    .map((page) => ({ page, file: plainPath(page.file) }));
  const steps: ((file: string) => boolean)[] = [
    (file) => file === wanted,
    (file) => file.endsWith(`/${wanted}`) || wanted.endsWith(`/${file}`),
    (file) => lastOf(wanted) !== '' && lastOf(file) === lastOf(wanted),
  ];
  for (const fits of steps) {
    const found = targets.filter(({ file }) => fits(file));
    if (found.length === 1) return found[0]!.page;
  }
  return undefined;
}
