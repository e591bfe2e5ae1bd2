/*
 * Works out how a phone app can reach people: which routes a platform offers, which steps a route
 * takes, and what is left to do in a store. The wording lies in constant tables, and small
 * functions choose from them without keeping any state. A chosen route goes through offeredRoute
 * first, since stepsOfRoute and profileOf take no platform and can't tell that a route isn't
 * offered. Apart from that, servicesBeside picks the services of a project and hands them to
 * notLiveWarning, which turns those without a production address into one sentence.
 */
import { kindNamed } from '@/common/apps/app-kinds';
import { BUILD_PROFILE, type Platform } from '@/common/apps/builds';
import { folderLabel } from '@/common/files/path-text.pure';
import type { AppRecord } from '@/common/records/app';

/** The ways on which a phone app reaches people, and what each asks of its owner. */

export const PLATFORMS = [
  { value: 'android', label: 'Android' },
  { value: 'ios', label: 'iOS' },
] as const;

/**
 * 'link' is the fallback in offeredRoute, so it has to stay open to each platform.
 */
export type InstallRouteId = 'link' | 'direct' | 'store';

interface InstallRoute {
  id: InstallRouteId;
  title: string;
  blurb: string;
  cost: string;
}

/**
 * The order here is the order in which the choices appear, as filtering keeps it.
 */
const ROUTES: readonly InstallRoute[] = [
  {
    id: 'link',
    title: 'A link anyone can try',
    blurb: 'It opens in the browser of any phone. Nothing to install.',
    cost: 'Free',
  },
  {
    id: 'direct',
    title: 'Straight onto the phone',
    blurb: 'A file that installs the app, for the people you send it to.',
    cost: 'Free · needs an Expo account',
  },
  {
    id: 'store',
    title: 'The store',
    blurb: 'Where everybody looks for apps. You test it there first, then submit it for review.',
    cost: 'Needs an Expo account and a developer account',
  },
];

/**
 * Android gets all three; iOS gets 'link' and 'store', as a file can't simply be installed there.
 */
export const routesFor = (platform: Platform) =>
  ROUTES.filter(({ id }) => id !== 'direct' || platform === 'android');

/** The chosen way, unless this kind of phone lacks it. */
export const offeredRoute = (platform: Platform, chosen: InstallRouteId): InstallRouteId =>
  routesFor(platform).some(({ id }) => id === chosen) ? chosen : 'link';

/**
 * Anything but 'store' yields the direct profile, 'link' included, though the steps of that route
 * contain no build.
 */
export const profileOf = (route: InstallRouteId): string =>
  route === 'store' ? BUILD_PROFILE.store : BUILD_PROFILE.direct;

export interface InstallStep {
  id: 'route' | 'share' | 'details' | 'build';
  label: string;
}

/**
 * Keyed by the ids of InstallStep, so an id added there without a label here fails the type check.
 */
const STEPS: Record<InstallStep['id'], string> = {
  route: 'How people get it',
  share: 'Share the link',
  details: 'Name and icon',
  build: 'Build',
};

/**
 * 'link' gives route and share; 'direct' and 'store' both give route, details and build. The const
 * assertions keep the ids literal, without which they would be plain strings and couldn't index
 * STEPS.
 */
export const stepsOfRoute = (route: InstallRouteId): InstallStep[] =>
  (route === 'link' ? (['route', 'share'] as const) : (['route', 'details', 'build'] as const)).map((id) => ({
    id,
    label: STEPS[id],
  }));

export interface ShareLink {
  url: string;
  /** What customers see; otherwise what the team shipped last. */
  live: boolean;
}

/**
 * Asks for the two addresses alone, so a bare object will do as well as a whole record. An empty
 * address counts as none.
 */
export function shareLinkOf({
  productionUrl,
  previewUrl,
}: Pick<AppRecord, 'productionUrl' | 'previewUrl'>): ShareLink | undefined {
  // With both addresses present the preview is ignored, so customers aren't sent to a version that
  // still changes.
  if (productionUrl) return { url: productionUrl, live: true };
  return previewUrl ? { url: previewUrl, live: false } : undefined;
}

/**
 * reviewTime completes the words "After you submit, review is …", so it has no capital and no full
 * stop.
 */
export const STORES: Record<Platform, { name: string; url: string; reviewTime: string }> = {
  android: {
    name: 'Google Play Console',
    url: 'https://play.google.com/console',
    reviewTime: 'usually a few days, up to a week for a new account',
  },
  ios: {
    name: 'App Store Connect',
    url: 'https://appstoreconnect.apple.com',
    reviewTime: 'usually one to two days',
  },
};

interface ListingStep {
  id: string;
  label: string;
  detail: string;
}

/**
 * These come before the store's own steps, which leaves promoting or submitting as the last thing
 * on the list.
 */
const COMMON_LISTING: readonly ListingStep[] = [
  {
    id: 'text',
    label: 'Write the description',
    detail: 'What the app does, in the words of your customers.',
  },
  { id: 'screens', label: 'Add screenshots', detail: 'Two at least, taken on a phone.' },
  {
    id: 'privacy',
    label: 'Answer the privacy questions',
    detail: 'What the app collects, and the address of your privacy policy.',
  },
];
const LISTING: Record<Platform, readonly ListingStep[]> = {
  android: [
    {
      id: 'rating',
      label: 'Fill in the content rating',
      detail: 'A short questionnaire about what the app shows.',
    },
    { id: 'promote', label: 'Promote it to production', detail: 'From the internal testing track.' },
  ],
  ios: [
    { id: 'price', label: 'Set the price and the countries', detail: 'Free is a price too.' },
    { id: 'submit', label: 'Submit it for review', detail: 'Choose the build that is in TestFlight.' },
  ],
};

/**
 * A new array at each call, so adding to it or sorting it leaves the tables as they were.
 */
export const listingSteps = (platform: Platform) => [...COMMON_LISTING, ...LISTING[platform]];

export interface ServiceApp {
  id: string;
  name: string;
  ready: boolean;
}

/**
 * A type without a known kind is dropped rather than taken for a service. Only a production
 * address makes one ready: a service that has just a preview counts as not live.
 */
export const servicesBeside = (apps: readonly AppRecord[], appId: string): ServiceApp[] =>
  apps
    .filter(({ id, type }) => id !== appId && kindNamed(type)?.isService)
    .map(({ id, name, productionUrl }) => ({ id, name, ready: Boolean(productionUrl) }));

/** What happens to people who get the app before what it talks to. */
export function notLiveWarning(services: readonly ServiceApp[]): string | undefined {
  const names = services.filter(({ ready }) => !ready).map(({ name }) => name);
  if (names.length === 0) return undefined;
  const [are, them] = names.length === 1 ? ['is', 'it'] : ['are', 'them'];
  // Two names give "A and B", three give "A, B and C". A single name needs its own case, as the
  // joined part before "and" would be empty.
  const all = names.length === 1 ? names[0] : `${names.slice(0, -1).join(', ')} and ${names.at(-1)}`;
  return `${all} ${are} not live yet. Your app talks to ${them}, so publish ${them} first or the app will not work for the people you send it to.`;
}

/** The end of a long path, all of a short one. */
export function shortPath(path: string): string {
  // flatMap drops the parts whose label comes out empty, since an empty array adds nothing.
  const parts = path.split('/').flatMap((part) => folderLabel(part) || []);
  // Labels a, b and c become "…/b/c"; a and b stay "a/b", without the ellipsis.
  return parts.length <= 2 ? parts.join('/') : `…/${parts.slice(-2).join('/')}`;
}
