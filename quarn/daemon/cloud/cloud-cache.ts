import { type TtlCache, ttlCache } from '@/system/ttl-cache';
import type { UpstreamLike } from './upstream';

/** Small questions to the cloud that pages ask again and again, each by a name. */
export function cloudCache<V>(ttlMs: number, load: (upstream: UpstreamLike, name: string) => Promise<V>) {
  let caches = new WeakMap<UpstreamLike, TtlCache<string, V>>();
  return {
    get(upstream: UpstreamLike, name: string): Promise<V> {
      const cache = caches.get(upstream) ?? ttlCache(ttlMs, (of: string) => load(upstream, of));
      caches.set(upstream, cache);
      return cache.get(name);
    },
    forget() {
      caches = new WeakMap();
    },
  };
}
