import { stripAnsi } from '@/common/text/terminal-text.pure';
import {
  either,
  flag,
  id,
  listIn,
  listOf,
  numberOrText,
  optional,
  optionalText,
  type Read,
  record,
  shaped,
  text,
  textOr,
  withMore,
  wordOf,
} from './schema';

/** What a program has printed, without its colours. */
const printed = () => optional(shaped(text(), (said) => said && stripAnsi(said)));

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
    message: printed(),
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

/** What was published lately, the newest first. The list came in several shapes over time. */
export const DeploymentList = either(
  record({ deployments: listIn(Deployment) }, { deployments: 'items' }),
  shaped(listOf(Deployment), (deployments) => ({ deployments })),
);

/** One that was just sent. */
export const SentDeployment = withMore(Deployment, {
  warn: optional(text()),
  /** The very same was published before, so nothing was built. */
  skipped: flag(),
});

/** What this computer's copy of an app has published. */
export const PublishRecord = record({
  /** The commit here whose content was published. */
  localRef: id(),
  /** The cloud's own commit of it. */
  ref: optionalText(),
  deploymentId: optionalText(),
  /** As last heard. Only one that is ready proves that the content is online. */
  status: optionalText(),
  url: optionalText(),
  at: textOr(''),
});

/** What one build printed so far. */
export const BuildLog = record({
  status: textOr('unknown'),
  events: listIn(record({ type: textOr(''), text: shaped(textOr(''), stripAnsi) })),
});

const BuildLogLine = record({
  ts: numberOrText(),
  /** "stderr" and "error" tell what went wrong. */
  level: optionalText(),
  message: printed(),
});

/** What an app's builds and the published app itself print. */
export const AppLog = record({ entries: listIn(BuildLogLine) });

/** Where an app is published. */
export const AppAddresses = record({ hostname: text(), preview_url: text(), production_url: text() });

/** The name that an app was given under Brimlet's domain. */
export const GivenAddress = record({ hostname: text(), full_hostname: text() });

export type AppLog = Read<typeof AppLog>;
export type BuildLog = Read<typeof BuildLog>;
export type PublishRecord = Read<typeof PublishRecord>;
export type SentDeployment = Read<typeof SentDeployment>;
export type BuildLogLine = Read<typeof BuildLogLine>;
export type Deployment = Read<typeof Deployment>;
export type DeploymentList = Read<typeof DeploymentList>;
export type AppAddresses = Read<typeof AppAddresses>;
export type GivenAddress = Read<typeof GivenAddress>;
