'use client';

import { CalendarDays, ExternalLink, Mail, MessagesSquare } from 'lucide-react';
import { type ComponentType, type ReactNode, useState } from 'react';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, Card, PageHeading } from '@/src/components/kit';
import { OUTSIDE_PAGES, SUPPORT_EMAIL } from '@/src/constants/outside-pages';
import { SupportForm } from './support-form';
import { TrainingInquiryPanel } from './training-inquiry-panel';

/**
 * Draws the contact page: a row of buttons picks one way of getting in touch, and the panel that
 * belongs to it shows below. One list built at module load feeds both the buttons and the panels,
 * and the page holds the chosen entry itself as state, compared by identity. All panels stay
 * mounted and are merely hidden, so each is told through `shown` whether it is on view. Cards that
 * lead outside the application hand their address to `openExternalUrl`.
 */
interface ContactType {
  key: string;
  label: string;
  /**
   * `shown` matters to a panel that must react to being left, as the training one does; the
   * support and call panels take no props and ignore it.
   */
  Panel: ComponentType<{ shown: boolean }>;
}

/** A way to reach the makers is there where the build knows its address. */
const CONTACT_TYPES: ContactType[] = [
  { key: 'support', label: 'Support', Panel: SupportContactPanel },
  ...(OUTSIDE_PAGES.booking ? [{ key: 'call', label: 'Book a call', Panel: BookCallPanel }] : []),
  { key: 'training', label: 'Training for teams', Panel: TrainingInquiryPanel },
];

export function ContactPage() {
  // The `!` holds because the support entry is in the list unconditionally, so there is a first
  // one even when no booking address is set.
  const [active, setActive] = useState(CONTACT_TYPES[0]!);
  return (
    <div className="mx-auto w-full max-w-4xl space-y-6 px-8 pb-16">
      <PageHeading
        title="Contact us"
        description="Ask, report what doesn’t work, or tell us what you need."
      />
      <ContactTypeSwitch active={active} onChange={setActive} />
      {CONTACT_TYPES.map((type) => (
        // What was typed stays while somebody looks at the other ways.
        <div key={type.key} hidden={type !== active}>
          <type.Panel shown={type === active} />
        </div>
      ))}
    </div>
  );
}

/**
 * Keeps no state: it marks the entry it is given and reports the one pressed. `aria-pressed` tells
 * assistive technology what the filled variant tells the eye.
 */
function ContactTypeSwitch({
  active,
  onChange,
}: {
  /**
   * Has to be an object out of `CONTACT_TYPES`; a copy with the same key would match no button.
   */
  active: ContactType;
  onChange: (type: ContactType) => void;
}) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring its own layout and legend
    <div role="group" aria-label="Contact type" className="flex gap-2">
      {CONTACT_TYPES.map((type) => (
        <Button
          key={type.key}
          size="sm"
          variant={type === active ? 'default' : 'outline'}
          className="rounded-full"
          aria-pressed={type === active}
          onClick={() => onChange(type)}
        >
          {type.label}
        </Button>
      ))}
    </div>
  );
}

/**
 * The list further up names this panel while the module loads. That works because function
 * declarations are hoisted; as a `const` it would not be initialised yet.
 */
function SupportContactPanel() {
  // Truthy when at least one of the two is set. With neither, the column of cards goes and the
  // form stands alone at a limited width.
  const ways = OUTSIDE_PAGES.community || SUPPORT_EMAIL;
  return (
    <div className={ways ? 'grid grid-cols-[18rem_1fr] items-start gap-5' : 'max-w-2xl'}>
      {ways ? (
        <div className="space-y-4">
          {OUTSIDE_PAGES.community ? (
            <WayCard
              icon={<MessagesSquare />}
              title="Join our Discord"
              hint="Community support and updates"
              label="Join server"
              href={OUTSIDE_PAGES.community}
            />
          ) : null}
          {SUPPORT_EMAIL ? (
            <WayCard
              icon={<Mail />}
              title="Email support"
              hint="General inquiries and sales"
              label={SUPPORT_EMAIL}
              href={`mailto:${SUPPORT_EMAIL}`}
            />
          ) : null}
        </div>
      ) : null}
      <SupportForm />
    </div>
  );
}

/**
 * Mounted only through its entry in the list, which exists only when there is a booking address;
 * the `!` on `href` rests on that.
 */
function BookCallPanel() {
  return (
    <div className="max-w-md">
      <WayCard
        icon={<CalendarDays />}
        title="Book a free 30-minute call"
        hint="No pitch — a working session on your workflows, tools, and stack."
        label="Open the booking calendar"
        href={OUTSIDE_PAGES.booking!}
        note="Opens in your browser."
      />
    </div>
  );
}

function WayCard({
  icon,
  title,
  hint,
  label,
  href,
  note,
}: {
  icon: ReactNode;
  title: string;
  hint: string;
  label: string;
  /**
   * A web address or a `mailto:` one; both go the same way.
   */
  href: string;
  note?: string;
}) {
  return (
    <Card className="space-y-3 p-4">
      <div className="flex gap-3">
        <span aria-hidden="true" className="mt-0.5 text-faint [&_svg]:size-4.5">
          {icon}
        </span>
        <div>
          <h2 className="font-medium">{title}</h2>
          <p className="text-muted-foreground">{hint}</p>
        </div>
      </div>
      <Button size="sm" variant="outline" className="max-w-full" onClick={() => openExternalUrl(href)}>
        <span className="truncate">{label}</span>
        <ExternalLink aria-hidden="true" />
      </Button>
      {note ? <p className="text-faint text-xs">{note}</p> : null}
    </Card>
  );
}
