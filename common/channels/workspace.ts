export type WorkspaceRequests = object;

export type WorkspacePushes = object;
