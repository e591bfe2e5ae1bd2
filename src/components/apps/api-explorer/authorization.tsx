/*
 * Draws one row for each credential the service asks for, with a field to type it in. What is
 * typed belongs to the parent: it comes in through typed and goes out through onType, both by
 * scheme. This component itself remembers just which fields are shown in plain text. Where nothing
 * is typed and the app has a settings key for the scheme, the row shows dots as a placeholder, and
 * the note below it is worded to match.
 */
import { Eye, EyeOff } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { ApiAuth, ApiCatalogService, ApiEnvironment } from '@/common/apps/api-calls';
import { credentialNote } from '@/src/components/apps/api-request.pure';
import { IconButton, Input, Mono } from '@/src/components/kit';
import { FormSection } from './form-section';

/**
 * An API key is left out because its caption also names its location. For the other kinds the type
 * demands a caption, so a new kind can't be forgotten here.
 */
const KIND: Record<Exclude<ApiAuth['kind'], 'apiKey'>, string> = {
  bearer: 'Bearer token · header',
  basic: 'Basic auth · header',
  oauth2: 'OAuth2 token · header',
  openIdConnect: 'OpenID token · header',
  other: 'Authorization header',
};

/**
 * Shown in the empty field unless a stored key stands in for it.
 */
const hintFor = (kind: ApiAuth['kind']) => {
  if (kind === 'apiKey') return 'Paste the key';
  return kind === 'basic' ? 'user:password' : 'Paste the token; Bearer is added';
};

/** What the service wants to know who asks. The app's own settings fill it in unless something else is typed. */
export function Authorization({
  auth,
  envKeys,
  environment,
  typed,
  onType,
  footer,
}: {
  auth: readonly ApiAuth[];
  /**
   * By scheme. A scheme without an entry has no key in the app's settings.
   */
  envKeys: ApiCatalogService['credentials'];
  environment: ApiEnvironment;
  /**
   * By scheme. A missing entry means untouched, which is not the same as empty text.
   */
  typed: Readonly<Record<string, string>>;
  onType: (scheme: string, text: string) => void;
  footer: ReactNode;
}) {
  // By scheme, and hidden where there is no entry, so showing one credential leaves the others
  // covered.
  const [revealed, setRevealed] = useState<Record<string, boolean>>({});
  return (
    <FormSection title="Authorization" about="Sent with the request. Kept for this window only.">
      {auth.map((entry) => {
        // scheme is what the row is filed under in typed, envKeys and revealed; name is what the
        // reader sees.
        const { scheme, kind, location, name, required, description } = entry;
        const envKey = envKeys[scheme]?.envKey;
        const text = typed[scheme];
        // Compares with undefined and not for emptiness: a field held as '' counts as typed, so
        // the dots give way to the hint. While this is true the eye button is disabled, as the
        // field holds no text to reveal.
        const isStored = text === undefined && envKey !== undefined;
        const isOpen = revealed[scheme] ?? false;
        return (
          <div key={scheme} className="grid gap-x-4 gap-y-1 @lg:grid-cols-[minmax(0,1fr)_minmax(0,1fr)]">
            <div className="min-w-0">
              <p className="flex flex-wrap items-baseline gap-x-2">
                <Mono className="break-all text-sm">{name}</Mono>
                <span className="text-faint text-xs">
                  {kind === 'apiKey' ? `API key · ${location}` : KIND[kind]}
                </span>
                {required ? <span className="text-warning text-xs">required</span> : null}
              </p>
              <p className="text-muted-foreground text-xs">{description ?? `${scheme} credential.`}</p>
            </div>
            <div className="min-w-0 space-y-1">
              <div className="flex items-center gap-1">
                <Input
                  type={isOpen ? 'text' : 'password'}
                  aria-label={name}
                  autoComplete="off"
                  spellCheck={false}
                  value={text ?? ''}
                  placeholder={isStored ? '••••••••••••' : hintFor(kind)}
                  onChange={(event) => onType(scheme, event.target.value)}
                  className="font-mono text-xs"
                />
                <IconButton
                  size="md"
                  label={isOpen ? 'Hide the key' : 'Show the key'}
                  title={isOpen ? 'Hide' : 'Show'}
                  disabled={isStored}
                  onClick={() => setRevealed((known) => ({ ...known, [scheme]: !isOpen }))}
                >
                  {isOpen ? <EyeOff aria-hidden="true" /> : <Eye aria-hidden="true" />}
                </IconButton>
              </div>
              <p className="text-faint text-xs">{credentialNote(entry, { envKey, isStored, environment })}</p>
            </div>
          </div>
        );
      })}
      {footer}
    </FormSection>
  );
}
