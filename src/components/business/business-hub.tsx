'use client';

import { Store, X } from 'lucide-react';
import { type ComponentType, useState } from 'react';
import { BUSINESS_SECTIONS } from '@/src/components/common/navigation.pure';
import {
  Badge,
  Button,
  IconButton,
  PageSkeleton,
  StatusPill,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '@/src/components/kit';
import { useRemembered, yesOrNo } from '@/src/quarn-client/remembered';
import { BusinessAnalytics, PaymentsNotice } from './analytics';
import { BusinessOverview } from './business-overview';
import { CustomersTab } from './commerce/customers';
import { SalesTab } from './commerce/deals';
import { OrdersTab } from './commerce/orders';
import { ProductsTab } from './commerce/products';
import { ContentTab, MarketingTab } from './marketing-content';
import { BusinessSetupWizard } from './setup-wizard';
import { SupportInbox } from './support-inbox';
import { useBusinessConfig } from './use-business-config';

/**
 * The union of the section ids, so the tables below follow BUSINESS_SECTIONS.
 */
type TabId = (typeof BUSINESS_SECTIONS)[number]['id'];

/**
 * The record type asks for a component per section: a new section without one doesn't compile.
 * Each is given the projectId, though PaymentsNotice makes no use of it.
 */
const CONTENT: Record<TabId, ComponentType<{ projectId: string }>> = {
  overview: BusinessOverview,
  products: ProductsTab,
  orders: OrdersTab,
  customers: CustomersTab,
  sales: SalesTab,
  marketing: MarketingTab,
  content: ContentTab,
  analytics: BusinessAnalytics,
  payments: PaymentsNotice,
  support: SupportInbox,
};

/**
 * These tabs get a "soon" pill but can still be opened.
 */
const SOON: readonly TabId[] = ['payments'];

/** The business data of one project, as its agents see it too. It can be used with or without the set-up. */
export function BusinessHub({
  projectId,
  tab,
  onTabChange,
}: {
  projectId: string;
  /**
   * When given, this decides the open tab, and the parent has to update it from onTabChange or a
   * click changes nothing on screen.
   */
  tab?: string;
  onTabChange?: (tab: string) => void;
}) {
  // The open tab for a parent that passes none. It is set on each change either way, but read only
  // while tab is undefined.
  const [own, setOwn] = useState('overview');
  // A missing config is what makes the hub offer the set-up. The wizard gets reload as its onDone,
  // so the config is read again once the set-up is finished.
  const { loading, missing, reload } = useBusinessConfig(projectId);
  // It counts as put away until that is known, so it never flashes.
  const [dismissed, setDismissed] = useRemembered(storageKey(projectId), yesOrNo, true);
  // The wizard is mounted only while this is true, so its own component state starts afresh each
  // time it is opened.
  const [settingUp, setSettingUp] = useState(false);

  // Banner, tabs and wizard wait here, so the set-up isn't offered while the config is still being
  // loaded.
  if (loading) return <PageSkeleton label="Loading Business hub…" />;
  // The set-up is offered in one of two places, never both: in the banner until that is dismissed,
  // then as a small button beside the tabs. Manual activation lets the arrow keys move along the
  // tabs without opening, and so loading, each section on the way.
  return (
    <Tabs
      value={tab ?? own}
      onValueChange={(next) => {
        setOwn(next);
        onTabChange?.(next);
      }}
      activationMode="manual"
      className="h-full"
    >
      <h1 className="sr-only">Business</h1>
      <div className="bm-middle -mb-1 shrink-0 pt-5 pb-1">
        {missing && !dismissed ? (
          <section
            aria-label="Set up your Business hub"
            className="mb-4 flex flex-wrap items-center gap-x-4 gap-y-2 rounded-lg border border-primary/30 bg-primary-soft px-4 py-3"
          >
            <Store aria-hidden="true" className="size-5 shrink-0 text-link" />
            <div className="min-w-0 flex-1 basis-60">
              <h2 className="font-medium">Set up your Business hub</h2>
              <p className="text-muted-foreground">
                A couple of quick questions personalizes currency, business type, and more. Optional — your
                agent can already read and write data here either way.
              </p>
            </div>
            <Button size="sm" onClick={() => setSettingUp(true)}>
              Set up Business
            </Button>
            <IconButton size="sm" label="Dismiss" onClick={() => setDismissed(true)}>
              <X aria-hidden="true" />
            </IconButton>
          </section>
        ) : null}
        <p className="mb-3 flex items-start gap-2 text-muted-foreground text-xs">
          <Badge variant="outline">Experiment</Badge>
          We're experimenting with a business data platform for people who want to run their business with a
          local AI agent on Brimlet infrastructure — some features may not be fully working yet.
        </p>
        <div className="flex shrink-0 items-center border-b">
          <TabsList aria-label="Business" className="min-w-0 flex-1 border-b-0">
            {BUSINESS_SECTIONS.map(({ id, label }) => (
              <TabsTrigger key={id} value={id}>
                {label}
                {SOON.includes(id) ? <StatusPill label="soon" /> : null}
              </TabsTrigger>
            ))}
          </TabsList>
          {missing && dismissed ? (
            <Button size="xs" variant="ghost" onClick={() => setSettingUp(true)}>
              Set up Business
            </Button>
          ) : null}
        </div>
      </div>
      {BUSINESS_SECTIONS.map(({ id }) => {
        // The capital letter matters: JSX would take a lowercase name for an HTML tag instead of
        // this component.
        const Content = CONTENT[id];
        return (
          <TabsContent key={id} value={id} className="bm-middle -outline-offset-2 flex flex-col pt-5 pb-6">
            <Content projectId={projectId} />
          </TabsContent>
        );
      })}
      {settingUp ? (
        <BusinessSetupWizard projectId={projectId} onClose={() => setSettingUp(false)} onDone={reload} />
      ) : null}
    </Tabs>
  );
}

/**
 * One key per project, so dismissing the banner in one leaves it in the others. Changing the
 * prefix would bring back banners already put away. As a const below its use, it works because the
 * hub calls it while rendering, after the module has loaded.
 */
const storageKey = (projectId: string) => `brimlet-business-banner-dismissed:${projectId}`;
