/** The routes of this build, with their parameters in brackets. In a development run pages come and go. */
const ROUTES = process.env.NEXT_PUBLIC_BRIMLET_PAGES?.split(' ').map(
  (route) => new RegExp(`^${route.replace(/\[[^\]]+\]/g, '[^/]+')}/?$`),
);

/** Whether the app can show an address. What leads to a page that it doesn't have yet isn't offered. */
export function hasPage(href: string): boolean {
  const path = href.replace(/[?#].*/, '');
  return ROUTES?.some((route) => route.test(path)) ?? true;
}
