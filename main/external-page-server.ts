import { createRequire } from 'node:module';
import { join } from 'node:path';
import { messageOf } from '@/common/text/error-message.pure';

/** Set to "1", it says that the developer runs the page server as a process of its own. */
const EXTERNAL_SERVER_ENV = 'BRIMLET_EXTERNAL_PAGE_SERVER';
/** The page framework's routine that every server of it starts with. */
const START_SERVER = 'next/dist/server/lib/start-server';

export interface ExternalPageServerReport {
  requested: boolean;
  /** Nothing in this process can start a second page server. */
  enforced: boolean;
  reason?: string;
}

/**
 * Two development page servers over one folder would wear each other down, and the one in this
 * process grows until it takes the user's work with it. So with an external one the framework's
 * start routine is replaced here by one that starts nothing.
 */
export function enforceExternalPageServer(development: boolean): ExternalPageServerReport {
  if (!development || process.env[EXTERNAL_SERVER_ENV] !== '1') return { requested: false, enforced: false };

  const require = createRequire(join(process.cwd(), 'package.json'));
  let path: string;
  try {
    path = require.resolve(START_SERVER);
  } catch (error) {
    const reason = messageOf(error);
    console.error(
      `[Brimlet] The in-process page server could not be blocked: ${START_SERVER} did not resolve from ${process.cwd()}: ${reason}`,
    );
    return { requested: true, enforced: false, reason };
  }
  require.cache[path] ??= {
    id: path,
    filename: path,
    loaded: true,
    exports: { startServer: async () => {} },
  } as unknown as NodeJS.Module;
  return { requested: true, enforced: true };
}
