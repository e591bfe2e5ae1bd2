/*
 * Keeps the current organization in a zustand store that hooks and plain functions both read.
 * Entering one overwrites all four fields through the merging update, so nothing of the previous
 * organization stays behind.
 */
import { create } from 'zustand';
import type { Organization } from '@/common/records/account';

interface OrganizationState {
  id: string;
  name: string;
  description: string;
  logo_url: string;
}

const NONE: OrganizationState = { id: '', name: '', description: '', logo_url: '' };

/** The current organization; an empty `id` while there is none. */
export const useBrimletOrganizationStore = create<
  OrganizationState & {
    updateOrganizationStore: (changes: Partial<OrganizationState>) => void;
    clearOrganizationStore: () => void;
  }
>()((set) => ({
  ...NONE,
  updateOrganizationStore: (changes) => set(changes),
  // `set` merges, so the two functions outlive the clearing.
  clearOrganizationStore: () => set(NONE),
}));

/** Makes an organization the current one. */
export function enterOrganization({
  id,
  name,
  description,
  logo_url,
}: Omit<Organization, 'created_at' | 'updated_at'>): void {
  // The store holds strings only: a null description or logo becomes ''.
  useBrimletOrganizationStore
    .getState()
    .updateOrganizationStore({ id, name, description: description ?? '', logo_url: logo_url ?? '' });
}
