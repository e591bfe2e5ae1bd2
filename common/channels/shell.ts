export type ShellRequests = object;

export type ShellPushes = object;
