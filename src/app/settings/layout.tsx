/*
 * Puts the settings frame around the pages below `/settings`; the `/ai-agent` route reuses it.
 */
import type { ReactNode } from 'react';
import { SettingsFrame } from '@/src/components/settings/settings-frame';

export default function Layout({ children }: { children: ReactNode }) {
  return <SettingsFrame>{children}</SettingsFrame>;
}
