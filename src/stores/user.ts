/*
 * Keeps four fields of the signed-in user in a zustand store; updates merge into it, and clearing
 * restores the empty values without removing the store's functions.
 */
import { create } from 'zustand';
import type { BrimletUser } from '@/common/records/account';

type UserState = Pick<BrimletUser, 'id' | 'email' | 'full_name' | 'image_url'>;

const NOBODY: UserState = { id: '', email: '', full_name: null, image_url: null };

/** The signed-in user; an empty `id` while there is none. */
export const useBrimletUserStore = create<
  UserState & { updateUserStore: (changes: Partial<UserState>) => void; clearUserStore: () => void }
>()((set) => ({
  ...NOBODY,
  updateUserStore: (changes) => set(changes),
  clearUserStore: () => set(NOBODY),
}));
