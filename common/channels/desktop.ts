export type DesktopRequests = object;

export type DesktopPushes = object;
