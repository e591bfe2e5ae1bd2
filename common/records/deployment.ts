import {
  id,
  listIn,
  numberOrText,
  optional,
  optionalText,
  type Read,
  record,
  text,
  textOr,
  wordOf,
} from './schema';

/** One build of an app for the test site or the live one. */
export const Deployment = record(
  {
    id: id(),
    environment: wordOf('preview', 'production'),
    status: textOr('unknown'),
    version: numberOrText(),
    url: optional(text()),
    git_sha: optional(text()),
    /** What there is to say about it, such as why it failed. */
    message: optional(text()),
    created_at: optionalText(),
    updated_at: optionalText(),
    web_app_id: optional(text()),
    webAppName: optional(text()),
    /** What began it, and who. */
    trigger_type: optional(text()),
    triggered_by: optional(text()),
  },
  { url: 'vercel_url', git_sha: 'commit_sha', message: 'error_message' },
);

/** What was published lately, the newest first. */
export const DeploymentList = record({ deployments: listIn(Deployment) });

export type Deployment = Read<typeof Deployment>;
export type DeploymentList = Read<typeof DeploymentList>;
