export type QuarnRequests = object;

export type QuarnPushes = object;
