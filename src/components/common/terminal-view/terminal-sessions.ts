import { desktopApi } from '@/src/quarn-client/desktop-api';

/**
 * What the shells have printed. It is kept here and not by the views: a shell speaks before its view is there, and
 * goes on while the page that shows it is closed.
 */
interface Session {
  output: string;
  exitCode?: number;
  views: Set<SessionView>;
}
export interface SessionView {
  onData: (text: string) => void;
  onExit: (exitCode: number) => void;
}

const KEPT = 256 * 1024;
const sessions = new Map<string, Session>();
let listening = false;

/** Starts a shell of the owner in a folder, or in their home folder. Rejects with the reason when it can't be. */
export async function openTerminal(
  folder: string,
  options?: { injectBrimletPath?: boolean },
): Promise<{ id: string }> {
  const desktop = desktopApi();
  if (!desktop) throw new Error('Terminals work in the desktop app only.');
  listen(desktop);
  return desktop.terminalCreate(folder, options);
}

/** Ends the shell with what runs in it. One that has ended already is fine. */
export function closeTerminal(id: string): void {
  sessions.delete(id);
  desktopApi()
    ?.terminalDestroy(id)
    .catch(() => {});
}

/** Shows a view all that was printed so far, then what follows. Returns the function that ends it. */
export function watchTerminal(id: string, view: SessionView): () => void {
  const session = sessionOf(id);
  if (session.output) view.onData(session.output);
  if (session.exitCode !== undefined) view.onExit(session.exitCode);
  session.views.add(view);
  return () => session.views.delete(view);
}

function sessionOf(id: string): Session {
  const session = sessions.get(id) ?? { output: '', views: new Set() };
  sessions.set(id, session);
  return session;
}

function listen(desktop: NonNullable<ReturnType<typeof desktopApi>>): void {
  if (listening) return;
  listening = true;
  desktop.onTerminalData(({ id, data }) => {
    const session = sessionOf(id);
    session.output += data;
    // Not at every piece: cutting copies the whole text.
    if (session.output.length > 2 * KEPT) session.output = session.output.slice(-KEPT);
    for (const view of session.views) view.onData(data);
  });
  desktop.onTerminalExit(({ id, exitCode }) => {
    const session = sessionOf(id);
    session.exitCode = exitCode;
    for (const view of session.views) view.onExit(exitCode);
  });
}
