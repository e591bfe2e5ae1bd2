import { coreApiUrl } from '@/src/actions/server/core-api-url';

/** Where accounts live: the core API itself, unless the build names another service. */
export function authServiceUrl(): string {
  return process.env.SUPABASE_URL || coreApiUrl();
}

/** The service's public client key. The local backend takes any. */
export function authServiceKey(): string {
  return process.env.SUPABASE_ANON_KEY || 'brimlet-pages';
}
