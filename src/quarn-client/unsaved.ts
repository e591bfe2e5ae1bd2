import { useEffectEvent, useLayoutEffect } from 'react';
import type { UnsavedKind } from '@/common/channels/shell';
import { desktopApi } from './desktop-api';

interface Holder {
  what: UnsavedKind;
  /** Saves at once what would be saved a moment later. */
  save?: () => Promise<unknown>;
}

/** What would go with the page. Whoever holds some says so, and nothing ends without being saved or asked about. */
const holders = new Set<Holder>();
let watching = false;

const held = () => [...new Set([...holders].map(({ what }) => what))];

/** For whoever holds something until it is saved: the answer tells when that is so. */
export function unsavedHolder(what: UnsavedKind, save?: Holder['save']): (unsaved: boolean) => void {
  const holder = { what, save };
  return (unsaved) => {
    watch();
    if (holders.has(holder) === unsaved) return;
    if (unsaved) holders.add(holder);
    else holders.delete(holder);
    // The application asks for itself before it ends.
    void desktopApi()?.setUnsaved(held());
  };
}

/** The same for a component, with which it would go, too. */
export function useUnsaved(what: UnsavedKind, unsaved: boolean, save?: () => void): void {
  const latest = useEffectEvent(async () => save?.());
  useLayoutEffect(() => {
    if (!unsaved) return;
    const tell = unsavedHolder(what, () => latest());
    tell(true);
    return () => tell(false);
  }, [what, unsaved]);
}

function watch(): void {
  if (watching || typeof window === 'undefined') return;
  watching = true;
  window.addEventListener('beforeunload', (event) => {
    if (holders.size > 0) event.preventDefault();
  });
  window.addEventListener('pagehide', () => {
    if (holders.size > 0) void desktopApi()?.setUnsaved([]);
  });
  desktopApi()?.onLeaving(async () => void desktopApi()?.readyToLeave(await saveHeld()));
}

/** Longer than saving takes while the cloud answers. */
const SAVE_MS = 4_000;

/** Saves what can be saved at once; answers what is left. */
export async function saveHeld(): Promise<UnsavedKind[]> {
  const save = async () => {
    // What stands in a field is saved into its record first, and then the record.
    for (let round = 0; round < 2; round++)
      await Promise.allSettled([...holders].map((holder) => holder.save?.()));
    // Components say a moment later that they hold nothing any more.
    for (let wait = 0; wait < 10 && holders.size > 0; wait++)
      await new Promise((done) => setTimeout(done, 20));
  };
  await Promise.race([save(), new Promise((done) => setTimeout(done, SAVE_MS))]);
  return held();
}
