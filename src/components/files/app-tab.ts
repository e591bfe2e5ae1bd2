'use client';

import { createContext, useContext } from 'react';

/** Whether a tab beside the conversation shows the app that it is about. */
export const HasAppTab = createContext(false);
export const useHasAppTab = () => useContext(HasAppTab);
