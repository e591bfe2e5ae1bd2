/** The chat apps whose messages an agent can answer, and what each has to be told and to tell. */

export interface ChatAppSecretField {
  /**
   * Names what the value is used for, not what the service calls it: `webhook_secret` stands for
   * LINE's channel secret, Slack's signing secret and Telegram's secret token alike.
   */
  key: string;
  /**
   * The connect dialog finds a field's description by this exact text. If it differs from the
   * label that the channel's credentials carry, the field is shown without a hint.
   */
  label: string;
  required: boolean;
  placeholder: string;
  description: string;
}

/**
 * One entry describes a service completely, so adding one means adding to the array below and
 * placing a logo under its slug.
 */
export interface ChatAppDefinition {
  /**
   * Key for `chatAppOf` and file name of the logo. It must be unique, as the lookup stops at the
   * first match.
   */
  slug: string;
  name: string;
  description: string;
  icon: string;
  /**
   * The same hex value stands in the table of `ChannelMark`, so a change of colour has to be made
   * in both places.
   */
  color: string;
  secretFields: readonly ChatAppSecretField[];
  /** It gives its credentials only when it knows our address. */
  allowSkipSecret: boolean;
  /**
   * In the order they are to be done. The connect dialog shows the first one alone as its
   * description, so that one has to make sense without the rest.
   */
  setupInstructions: readonly string[];
}

/**
 * `required` comes last and defaults to true, so only optional fields mention it, such as the bot
 * tokens of Discord, LINE and Slack.
 */
const secret = (
  key: string,
  label: string,
  placeholder: string,
  description: string,
  required = true,
): ChatAppSecretField => ({ key, label, placeholder, description, required });

/**
 * Builds the same path as `ChannelMark` does.
 */
const icon = (slug: string) => `/brand/services/${slug}.svg`;

const APPS: readonly ChatAppDefinition[] = [
  {
    slug: 'telegram',
    name: 'Telegram',
    description: 'Messages to a bot of yours',
    icon: icon('telegram'),
    color: '#26A5E4',
    secretFields: [
      secret('bot_token', 'Bot token', '123456:ABC…', 'From BotFather, when the bot is made.'),
      secret(
        'webhook_secret',
        'Secret token',
        'Letters and digits of your choice',
        'Telegram sends it with each message, so that nobody else can.',
      ),
    ],
    allowSkipSecret: false,
    setupInstructions: [
      'Write /newbot to BotFather in Telegram and copy the bot’s token.',
      'Think up a secret token and enter both here.',
      'Copy the webhook address from the card that appears.',
      'Call setWebhook of Telegram’s Bot API with that address as url and your secret as secret_token.',
    ],
  },
  {
    slug: 'discord',
    name: 'Discord',
    description: 'Slash commands on a server',
    icon: icon('discord'),
    color: '#5865F2',
    secretFields: [
      secret(
        'public_key',
        'Public key',
        '64 characters',
        'On the General Information page of your application.',
      ),
      secret('bot_token', 'Bot token', 'Token of the bot', 'On the Bot page of your application.', false),
    ],
    allowSkipSecret: false,
    setupInstructions: [
      'Create an application in Discord’s developer portal and copy its public key.',
      'Enter the key here and copy the webhook address from the card that appears.',
      'Enter the address as Interactions Endpoint URL of the application.',
    ],
  },
  {
    slug: 'line',
    name: 'LINE',
    description: 'Messages to your official account',
    icon: icon('line'),
    color: '#06C755',
    secretFields: [
      secret(
        'webhook_secret',
        'Channel secret',
        '32 characters',
        'On the Basic settings page of the channel.',
      ),
      secret(
        'bot_token',
        'Channel access token',
        'Long-lived token',
        'On the Messaging API page of the channel.',
        false,
      ),
    ],
    allowSkipSecret: false,
    setupInstructions: [
      'Create a Messaging API channel in the LINE developers console.',
      'Enter its secret here and copy the webhook address from the card that appears.',
      'Enter the address as Webhook URL of the channel and switch on “Use webhook”.',
    ],
  },
  {
    slug: 'slack',
    name: 'Slack',
    description: 'Messages in channels of a workspace',
    icon: icon('slack'),
    color: '#4A154B',
    secretFields: [
      secret(
        'webhook_secret',
        'Signing secret',
        '32 characters',
        'On the Basic Information page of your app.',
      ),
      secret('bot_token', 'Bot token', 'xoxb-…', 'On the OAuth & Permissions page of your app.', false),
    ],
    allowSkipSecret: false,
    setupInstructions: [
      'Create an app at api.slack.com and copy its signing secret.',
      'Enter it here and copy the webhook address from the card that appears.',
      'Switch on Event Subscriptions, enter the address as Request URL and subscribe to message events.',
    ],
  },
];

export const CHAT_APPS = APPS;

/**
 * Compares the slug exactly, including case. An undefined or unknown type gives undefined, and
 * callers need a fallback for it, as the connect dialog has.
 */
export const chatAppOf = (appType: string | undefined): ChatAppDefinition | undefined =>
  APPS.find(({ slug }) => slug === appType);
