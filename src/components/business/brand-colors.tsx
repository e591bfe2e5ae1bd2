'use client';

import { useState } from 'react';
import { paintedHex } from '@/src/components/common/painted-hex';
import { Field, Input } from '@/src/components/kit';
import { inWords } from '@/src/components/records/cell-format.pure';
import { BRAND_COLORS } from './business-catalogue';

/** Whether a browser can paint with it. */
const isColor = (text: string) => !text.trim() || CSS.supports('color', text.trim());

/** What to say of the first that is none. Apps are built with these: a word would leave them without a colour. */
export function colorProblem(colors?: Readonly<Record<string, unknown>> | null): string | undefined {
  for (const { key, fallback } of BRAND_COLORS) {
    const color = colors?.[key];
    if (typeof color === 'string' && !isColor(color))
      return `“${color}” is no colour. Write it like ${fallback}.`;
  }
}

/** The colours of a brand by their role, picked or typed. Roles that came with an imported design are kept. */
export function BrandColorFields({
  colors,
  onChange,
}: {
  colors: Readonly<Record<string, string>>;
  onChange: (role: string, color: string) => void;
}) {
  /** The role that is being typed: half a colour is none yet. */
  const [typed, setTyped] = useState<string | null>(null);
  const imported = Object.keys(colors).filter((role) => !BRAND_COLORS.some(({ key }) => key === role));
  const roles = [
    ...BRAND_COLORS,
    ...imported.map((key) => ({ key, label: inWords(key), fallback: '#808080' })),
  ];
  return (
    <div className="grid gap-x-4 gap-y-3.5 sm:grid-cols-2 md:grid-cols-4">
      {roles.map(({ key, label, fallback }) => (
        <Field
          key={key}
          label={label}
          error={key === typed ? undefined : colorProblem({ [key]: colors[key] })}
        >
          {(control) => (
            <div className="flex items-center gap-2">
              <input
                type="color"
                aria-label={`${label} colour`}
                className="bm-focus size-8 shrink-0 rounded-md border border-input bg-raised p-1"
                value={colors[key]?.trim() && isColor(colors[key]) ? paintedHex(colors[key]) : fallback}
                onChange={({ target }) => onChange(key, target.value.toUpperCase())}
              />
              <Input
                {...control}
                placeholder={fallback}
                value={colors[key] ?? ''}
                onFocus={() => setTyped(key)}
                onBlur={() => setTyped(null)}
                onChange={({ target }) => onChange(key, target.value)}
              />
            </div>
          )}
        </Field>
      ))}
    </div>
  );
}
