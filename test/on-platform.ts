/** Does something as if this computer ran another system. */
export async function onPlatform<T>(platform: NodeJS.Platform, act: () => T): Promise<Awaited<T>> {
  const own = Object.getOwnPropertyDescriptor(process, 'platform')!;
  Object.defineProperty(process, 'platform', { ...own, value: platform });
  try {
    return await act();
  } finally {
    Object.defineProperty(process, 'platform', own);
  }
}
