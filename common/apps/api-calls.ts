/** What a service offers and how it is called. */

export const API_METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS'] as const;
export type ApiMethod = (typeof API_METHODS)[number];

/** Where a service runs, with its address there; null where it doesn't. */
export interface ApiEnvironments {
  local: string | null;
  preview: string | null;
  production: string | null;
}
export type ApiEnvironment = keyof ApiEnvironments;

/** A call worth keeping, as the app's team wrote it down. */
export interface SavedRequest {
  id: string;
  name: string;
  method: ApiMethod;
  /** With its query, below the service's address. */
  path: string;
  headers: Record<string, string>;
  body: string | null;
  note: string | null;
}

export interface SavedRequestSet {
  /** Whether the team has written any down at all. */
  declared: boolean;
  requests: SavedRequest[];
  /** Sentences for the owner about what is wrong or left out. */
  notes: string[];
}

/** `GET /v1/apps/:appId/api/requests` */
export interface SavedRequestsAnswer extends SavedRequestSet {
  appId: string;
  folder: string | null;
  environments: ApiEnvironments;
}

export type ApiFormEntry =
  | { name: string; value: string }
  /** A file of this computer. */
  | { name: string; filePath: string; contentType?: string };

/** `POST /v1/apps/:appId/api/call` */
export interface ApiCallRequest {
  projectId?: string;
  environment?: ApiEnvironment;
  method?: string;
  path: string;
  headers?: Record<string, string>;
  body?: string;
  /** Replaces `body`. */
  form?: ApiFormEntry[];
  /** To be filled in from the app's settings on this computer. */
  envCredentials?: EnvCredential[];
}

export type EnvCredential = Pick<ApiAuth, 'scheme' | 'kind' | 'location' | 'name' | 'envKey'>;

export interface ApiCallResult {
  /** An answer came, whatever its status. */
  ok: boolean;
  status: number | null;
  statusText: string | null;
  durationMs: number;
  /** By their names in lower case. */
  headers: Record<string, string>;
  body: string;
  truncated: boolean;
  url: string;
  /** Why no answer came. */
  error?: string;
  /** Sentences about chosen files that could not be sent along. */
  notes?: string[];
}

export interface ApiOverview {
  title: string | null;
  description: string | null;
  tags: { name: string; description: string | null }[];
}

export interface ApiOperation {
  id: string;
  method: string;
  /** With the places of its parameters, such as `/orders/{id}`. */
  path: string;
  summary: string;
  description: string | null;
  tags: string[];
  acceptsFile: boolean;
  parameters: ApiField[];
  requestBody: ApiRequestBody | null;
  responses: { status: string; description: string }[];
  /** What a good answer holds. */
  outputFields: string[];
  auth: ApiAuth[];
}

export interface ApiField {
  name: string;
  location: 'path' | 'query' | 'header' | 'cookie' | 'body';
  required: boolean;
  description: string | null;
  type: string;
  format: string | null;
  example: string | null;
  /** The only values that are allowed; empty when any is. */
  options: string[];
  file: boolean;
}

export interface ApiRequestBody {
  required: boolean;
  description: string | null;
  contentType: string;
  fields: ApiField[];
  example: string | null;
}

export const API_AUTH_KINDS = ['apiKey', 'bearer', 'basic', 'oauth2', 'openIdConnect', 'other'] as const;

/** A credential that an operation accepts. */
export interface ApiAuth {
  /** Its name in the service's description. */
  scheme: string;
  kind: (typeof API_AUTH_KINDS)[number];
  location: 'header' | 'query' | 'cookie';
  /** Of the header, parameter or cookie. */
  name: string;
  description: string | null;
  /** The variable that holds it, where the description says so. */
  envKey: string | null;
  /** Nothing is answered without it. */
  required: boolean;
}

/** One service of a project. */
export interface ApiCatalogService {
  appId: string;
  appName: string;
  appType: string;
  framework?: string;
  description: string | null;
  tags: ApiOverview['tags'];
  /** The file or address that the description came from. */
  source: string | null;
  operations: ApiOperation[];
  /** Why there are no operations. */
  note: string | null;
  /** By scheme, the variable on this computer that holds the credential. Never its value. */
  credentials: Record<string, { envKey: string }>;
}

/** `GET /v1/projects/:id/api-catalog` */
export interface ApiCatalogAnswer {
  projectId: string;
  services: ApiCatalogService[];
}
