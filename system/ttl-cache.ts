import { isRecent } from '@/common/time-limit';

export interface TtlCache<K, V> {
  get(key: K): Promise<V>;
  /** The value at hand, however old, without loading. */
  peek(key: K): V | undefined;
  /** Forgets one key, or everything. A load under way is answered but not kept. */
  forget(key?: K): void;
}

/**
 * Answers for `ttlMs` from memory and loads at most once at a time per key.
 * A failed load is not remembered.
 */
export function ttlCache<K, V>(ttlMs: number, load: (key: K) => Promise<V>): TtlCache<K, V> {
  const kept = new Map<K, { value: V; at: number }>();
  const loading = new Map<K, Promise<V>>();
  return {
    get(key) {
      const hit = kept.get(key);
      if (hit && isRecent(hit.at, ttlMs)) return Promise.resolve(hit.value);
      const running = loading.get(key);
      if (running) return running;
      const started: Promise<V> = load(key).then(
        (value) => {
          if (loading.get(key) === started) {
            loading.delete(key);
            kept.set(key, { value, at: Date.now() });
          }
          return value;
        },
        (error) => {
          if (loading.get(key) === started) loading.delete(key);
          throw error;
        },
      );
      loading.set(key, started);
      return started;
    },
    peek: (key) => kept.get(key)?.value,
    forget(key) {
      if (key === undefined) {
        kept.clear();
        loading.clear();
      } else {
        kept.delete(key);
        loading.delete(key);
      }
    },
  };
}
