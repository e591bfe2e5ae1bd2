/*
 * Pins how toolkit slugs become display names, how actions find their toolkit, and which key holds
 * sign-in settings.
 */
import { expect, it } from 'vitest';
import { authConfigKey, CURATED_TOOLKITS, connectionName, toolkitOfActionSlug } from './toolkits.pure';

it.each([
  ['  ', 'Connected app'],
  ['GitHub', 'GitHub'],
  ['google-ads_beta', 'Google Ads Beta'],
  ['digital_ocean', 'Digital Ocean'],
  ['dynamics365', 'Dynamics365'],
])('names the toolkit %j %j', (slug, name) => {
  expect(connectionName(slug)).toBe(name);
});

it('finds the longest known toolkit of an action, and never guesses one', () => {
  expect(CURATED_TOOLKITS).toHaveLength(88);
  expect(toolkitOfActionSlug('GOOGLESHEETS_BATCH_GET')).toBe('googlesheets');
  expect(toolkitOfActionSlug('cloudflare_api_key_list')).toBe('cloudflare_api_key');
  expect(toolkitOfActionSlug('gmail')).toBe('gmail');
  // `cal` is a known key, but `calendar_list` doesn't begin with `cal_`, so a shared beginning
  // alone is no match.
  expect(toolkitOfActionSlug('CALENDAR_LIST')).toBeUndefined();
  expect(toolkitOfActionSlug('ACMECRM_CREATE_LEAD')).toBeUndefined();
});

// `google_sheet` stands in the first table, `GOOGLE_SHEETS` only in the second, and `linear` in
// neither, so it is just upper-cased.
it.each([
  ['google_sheet', 'GOOGLESHEETS'],
  ['GOOGLE_SHEETS', 'GOOGLESHEETS'],
  ['Slack', 'SLACK'],
  ['linear', 'LINEAR'],
])('looks up the sign-in settings of %s under %s', (name, key) => {
  expect(authConfigKey(name)).toBe(key);
});
