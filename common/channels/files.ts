export type FilesRequests = object;

export type FilesPushes = object;
