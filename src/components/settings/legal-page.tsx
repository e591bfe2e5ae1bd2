'use client';

import { openExternalUrl } from '@/src/components/common/open-links';
import { Button } from '@/src/components/kit';
import { OUTSIDE_PAGES } from '@/src/constants/outside-pages';
import { SettingsPage } from './settings-frame';

/**
 * Tells in plain words where the user's code and conversations are kept and what agents pass on to
 * their makers. The text is fixed and reads no data. The button for the full terms appears only if
 * an address is set for them, and opens it through openExternalUrl.
 */
export function LegalPage() {
  return (
    <SettingsPage title="Legal & privacy">
      <div className="space-y-4 text-base">
        <p>
          Your agents work in folders of this computer. A copy of your apps’ code is kept with your account,
          so that it can be put online and restored; so are your tasks, conversations and documents.
        </p>
        <p>
          Agents such as Claude Code or Codex send what they work on to their own makers, under your agreement
          with them.
        </p>
        {OUTSIDE_PAGES.legal ? (
          <Button size="sm" variant="outline" onClick={() => openExternalUrl(OUTSIDE_PAGES.legal)}>
            Terms and privacy notice
          </Button>
        ) : null}
      </div>
    </SettingsPage>
  );
}
