import { Obstacle } from './run.mjs';

/**
 * What a release knows of the world outside. It is named when installers are made and stands in them from then on: a
 * customer's computer has none of these variables. No secret belongs here.
 */
const SETTINGS = {
  BRIMLET_PROD_CLOUD_URL: 'the address of the cloud that holds the accounts',
  BRIMLET_DEV_CLOUD_URL: 'the same for those who try it out',
  BRIMLET_PROD_WORKFLOW_URL: 'the service that runs workflows',
  SUPABASE_URL: 'where accounts sign in, if that isn’t the cloud itself',
  SUPABASE_ANON_KEY: 'the public key of that service',
  BRIMLET_COMMIT_NAME: 'who is named on commits that Brimlet makes',
  BRIMLET_COMMIT_EMAIL: 'their address',
  BRIMLET_CLI_PACKAGE: 'the npm package of the brimlet tool',
  BRIMLET_CLI_REGISTRY: 'where that is published',
  BRIMLET_SKILLS_MARKETPLACE_URL: 'where agents’ skills are offered',
  BRIMLET_VISION_MODEL: 'the model that describes pictures to the voice assistant',
  BRIMLET_QUICK_PANEL: '1 for a build that has the Quick Panel',
  // The pages take these by themselves as they are built.
  NEXT_PUBLIC_BRIMLET_APPS_DOMAIN: 'the domain of published apps',
  NEXT_PUBLIC_BRIMLET_HOSTING_DOMAIN: 'the domain of single deployments',
  // What isn't named isn't offered.
  NEXT_PUBLIC_BRIMLET_DOCS_URL: 'the documentation',
  NEXT_PUBLIC_BRIMLET_CONTACT_URL: 'the contact page',
  NEXT_PUBLIC_BRIMLET_COMMUNITY_URL: 'the invitation to where other users help',
  NEXT_PUBLIC_BRIMLET_BOOKING_URL: 'where a call with the makers is booked',
  NEXT_PUBLIC_BRIMLET_SUPPORT_EMAIL: 'the address for questions by e-mail',
  NEXT_PUBLIC_BRIMLET_LEGAL_URL: 'terms and privacy',
  NEXT_PUBLIC_BRIMLET_DOWNLOAD_URL: 'where installers are downloaded by hand',
  NEXT_PUBLIC_BRIMLET_EXTENSION_URL: 'where browsers get the Brimlet extension',
};

/** Without these an installed app reaches nobody, and is never renewed. */
const REQUIRED = {
  BRIMLET_PROD_CLOUD_URL: 'https://api.example.com',
  BRIMLET_RELEASES_URL: 'https://releases.example.com',
};

export function requireReleaseSettings(env = process.env) {
  for (const [name, example] of Object.entries(REQUIRED)) {
    if (!URL.canParse(env[name] ?? '')) {
      throw new Obstacle(
        `Installers need ${name}, an address such as ${example}. RELEASING.md names the settings of a release.`,
      );
    }
  }
  const missing = Object.entries(SETTINGS).filter(([name]) => name.startsWith('NEXT_PUBLIC_') && !env[name]);
  if (missing.length > 0) {
    const lines = missing.map(([name, what]) => `  ${name}: ${what}`);
    console.log(`These installers offer nothing for what isn't named:\n${lines.join('\n')}`);
  }
}

/** Every setting with its value, empty where none was named. Nothing for a build that stays on this computer. */
export function releaseSettings(env = process.env) {
  if (env.BRIMLET_RELEASE !== '1') return {};
  return Object.fromEntries(Object.keys(SETTINGS).map((name) => [name, env[name] ?? '']));
}
