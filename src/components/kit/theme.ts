'use client';

import type { LucideIcon } from 'lucide-react';
import { Monitor, Moon, Sun } from 'lucide-react';
import { type CSSProperties, useSyncExternalStore } from 'react';
import { djb2 } from '@/common/text/hash.pure';
import { keepInBrowser, recall } from '@/src/quarn-client/remembered';

export type ThemePreference = 'system' | 'light' | 'dark';

export const THEME_PREFERENCES: { id: ThemePreference; label: string; icon: LucideIcon }[] = [
  { id: 'system', label: 'System', icon: Monitor },
  { id: 'light', label: 'Light', icon: Sun },
  { id: 'dark', label: 'Dark', icon: Moon },
];

const THEME_KEY = 'brimlet-theme';
const CHANGED = 'brimlet-theme-changed';

const preferenceOf = (stored: string | null): ThemePreference =>
  stored === 'light' || stored === 'dark' ? stored : 'system';

const readPreference = () => recall(THEME_KEY, preferenceOf);

/** Puts the theme in force on the document, and keeps it there while system or other windows change. */
export function followTheme(): () => void {
  const system = matchMedia('(prefers-color-scheme: dark)');
  const apply = () => {
    const preference = readPreference();
    const dark = preference === 'dark' || (preference === 'system' && system.matches);
    const { dataset } = document.documentElement;
    if (dataset.theme === (dark ? 'dark' : 'light')) return;
    // All colours change at once: controls that fade theirs would stand half in the old theme for a while.
    dataset.switching = '';
    dataset.theme = dark ? 'dark' : 'light';
    requestAnimationFrame(() => requestAnimationFrame(() => delete dataset.switching));
  };
  apply();
  system.addEventListener('change', apply);
  window.addEventListener('storage', apply);
  window.addEventListener(CHANGED, apply);
  return () => {
    system.removeEventListener('change', apply);
    window.removeEventListener('storage', apply);
    window.removeEventListener(CHANGED, apply);
  };
}

function setPreference(preference: ThemePreference): void {
  keepInBrowser(THEME_KEY, preference);
  window.dispatchEvent(new Event(CHANGED));
}

function subscribe(onChange: () => void): () => void {
  window.addEventListener('storage', onChange);
  window.addEventListener(CHANGED, onChange);
  return () => {
    window.removeEventListener('storage', onChange);
    window.removeEventListener(CHANGED, onChange);
  };
}

/** The chosen theme with its setter, and a line that explains the choice where one is needed. */
export function useThemePreference() {
  const preference = useSyncExternalStore(subscribe, readPreference, () => 'system' as const);
  const hint = preference === 'system' ? 'Follows your computer’s setting.' : undefined;
  return { preference, setPreference, hint };
}

function watchTheme(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange);
  observer.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  return () => observer.disconnect();
}

/** Which theme is in force, for foreign components that can't take their colours from the page. */
export const useIsDark = () =>
  useSyncExternalStore(
    watchTheme,
    () => document.documentElement.dataset.theme === 'dark',
    () => false,
  );

const LABEL_HUES = [262, 300, 195, 152, 70, 27, 350, 280, 220, 50];

/** A tag's colour: the stored one, otherwise always the same one for the same name. */
export function labelColor(name: string, stored?: string | null): string {
  if (stored) return stored;
  const hue = LABEL_HUES[Math.abs(djb2(name.trim().toLowerCase())) % LABEL_HUES.length];
  return `oklch(0.6 0.15 ${hue})`;
}

/** Text, fill and border of a tag chip; readable in light and dark whatever the colour. */
export function labelChipStyle(color: string): CSSProperties {
  return {
    color: `color-mix(in oklab, ${color} 45%, var(--bm-text))`,
    backgroundColor: `color-mix(in oklab, ${color} 12%, transparent)`,
    borderColor: `color-mix(in oklab, ${color} 30%, transparent)`,
  };
}

/** For a list that scrolls: what goes on below its end fades out there. */
export const FADES_OUT =
  'scroll-pb-5 overflow-y-auto pb-5 [mask-image:linear-gradient(to_top,transparent,black_1.25rem)]';

/** A popover with a list in it: as high as the room beside its trigger, and scrolling from there on. */
export const POPOVER_LIST_FIT: CSSProperties = {
  maxHeight: 'min(24rem, var(--radix-popover-content-available-height, 24rem))',
  overflowY: 'auto',
};
