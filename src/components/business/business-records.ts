import type { BUSINESS_FLAGS } from '@/common/business/business-flags';
import type { BusinessRecord } from '@/src/components/records/record-body.pure';

export type BusinessFlag = keyof typeof BUSINESS_FLAGS;

/** What kind of business a project is. Agents are told of it. */
export interface BusinessConfig extends BusinessRecord, Partial<Record<BusinessFlag, boolean | null>> {
  business_type?: string | null;
  business_subtype?: string | null;
  display_name?: string | null;
  currency?: string | null;
  timezone?: string | null;
  locale?: string | null;
}

/** How a business looks, speaks and is reached: the one place where a project's brand lives. */
export interface BusinessSettings extends BusinessRecord {
  brand_colors?: Record<string, string> | null;
  address?: Record<string, string> | null;
  social_media_links?: Record<string, string> | null;
}
