/*
 * Defines what a person can choose on the home page and what each choice means for the request.
 * Several modes may lead to one destination, so a mode determines its destination but not the
 * other way round. The features switched on in this build decide which destinations are offered;
 * the computer always is.
 */
import { AppWindow, FileSearch, Laptop, type LucideIcon, Workflow } from 'lucide-react';
import { isQuarnVisible, isWorkflowsEnabled } from '@/src/constants/features';
import type { WorkDestination } from './work-intent';

/**
 * The id is what tells modes apart and can be stored; the destination can't serve for that, as
 * 'computer' and 'files' have the same one.
 */
export interface HomeMode {
  id: 'computer' | 'build' | 'files' | 'automation';
  label: string;
  icon: LucideIcon;
  destination: WorkDestination;
  placeholder: string;
  heading: string;
}

/** What one mostly comes for. Choosing a destination chooses the first way of asking for it. */
export const HOME_MODES: readonly HomeMode[] = [
  {
    id: 'computer',
    label: 'Computer',
    icon: Laptop,
    destination: 'computer',
    placeholder: 'Describe what you want done on this computer',
    heading: 'What would you like done?',
  },
  {
    id: 'build',
    label: 'Brimlet Code',
    icon: AppWindow,
    destination: 'quarn',
    placeholder: 'Describe what to build or change',
    heading: 'Your apps',
  },
  {
    id: 'files',
    label: 'Analyze files',
    icon: FileSearch,
    destination: 'computer',
    placeholder: 'Describe what you want to know about your files',
    heading: 'What would you like to find out?',
  },
  {
    id: 'automation',
    label: 'Create an automation',
    icon: Workflow,
    destination: 'automation',
    placeholder: 'Describe the work that should run on its own',
    heading: 'What should run on its own?',
  },
];

/**
 * For 'computer' this gives the mode of that id, not 'files', because it stands earlier in the
 * table. The assertion holds as long as each destination has a mode; the compiler doesn't check
 * that.
 */
export const modeFor = (destination: WorkDestination) =>
  HOME_MODES.find((mode) => mode.destination === destination)!;

/**
 * The Record type makes the compiler ask for an icon as soon as a destination is added.
 */
export const DESTINATION_ICON: Readonly<Record<WorkDestination, LucideIcon>> = {
  computer: Laptop,
  quarn: AppWindow,
  automation: Workflow,
};

/** What this build can do. */
export const isOffered = (destination: WorkDestination) =>
  destination === 'computer' || (destination === 'quarn' ? isQuarnVisible() : isWorkflowsEnabled());
