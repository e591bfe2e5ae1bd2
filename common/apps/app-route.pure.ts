const SCHEME = /^[a-z][a-z\d+.-]*:/i;

/**
 * A path below an app's own address, or nothing. What names such paths is written by agents and lies in the app's folder:
 * it must not lead a window or a request with the owner's credentials to another server.
 */
export function appRoute(value: unknown): string | undefined {
  const route = typeof value === 'string' ? value.trim() : '';
  if (!route || SCHEME.test(route) || route.startsWith('//')) return undefined;
  return route.startsWith('/') ? route : `/${route}`;
}
