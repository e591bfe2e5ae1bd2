import { create } from 'zustand';

export interface OrganizationState {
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
  clearOrganizationStore: () => set(NONE),
}));
