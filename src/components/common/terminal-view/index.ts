export { QuarnTerminal, type QuarnTerminalHandle } from './quarn-terminal';
export { closeTerminal, openTerminal } from './terminal-sessions';
export { TerminalView } from './terminal-view';
export { useReadAloud } from './use-read-aloud';
