/** The chat services that a project or one of its apps can answer on. */
export interface CatalogChatProvider {
  id: string;
  label: string;
  description: string;
  /** What the person copies from the service, in the order they meet it there. */
  credentials: { key: string; label: string; secret: boolean }[];
  /**
   * `required` names the arguments that a call of the operation must bring.
   */
  operations: { operation: string; description: string; required: string[] }[];
}

/**
 * One object shared by all the providers below, so changing it, even at run time, changes what
 * each of them offers.
 */
const send = { operation: 'send_message', description: 'Sends a text.', required: ['to', 'text'] };

/**
 * The keys of the credentials are written like environment variables and differ between services,
 * so those of several providers can sit side by side. `secret` is false for Discord's public key
 * alone, which is no secret by its nature.
 */
export const CHAT_PROVIDERS: CatalogChatProvider[] = [
  {
    id: 'line',
    label: 'LINE',
    description: 'Answer people in LINE.',
    credentials: [
      { key: 'LINE_CHANNEL_ACCESS_TOKEN', label: 'Channel access token', secret: true },
      { key: 'LINE_CHANNEL_SECRET', label: 'Channel secret', secret: true },
    ],
    operations: [send],
  },
  {
    id: 'telegram',
    label: 'Telegram',
    description: 'Answer people in Telegram.',
    credentials: [{ key: 'TELEGRAM_BOT_TOKEN', label: 'Bot token', secret: true }],
    operations: [send],
  },
  {
    id: 'slack',
    label: 'Slack',
    description: 'Answer your team in Slack.',
    credentials: [
      { key: 'SLACK_BOT_TOKEN', label: 'Bot token', secret: true },
      { key: 'SLACK_SIGNING_SECRET', label: 'Signing secret', secret: true },
    ],
    operations: [send],
  },
  {
    id: 'discord',
    label: 'Discord',
    description: 'Answer people on your Discord server.',
    credentials: [
      { key: 'DISCORD_BOT_TOKEN', label: 'Bot token', secret: true },
      { key: 'DISCORD_PUBLIC_KEY', label: 'Public key', secret: false },
    ],
    operations: [send],
  },
];

/**
 * Compares the id exactly, so `line` is found and `LINE` gives undefined.
 */
export const findProvider = (id: string) => CHAT_PROVIDERS.find((provider) => provider.id === id);
