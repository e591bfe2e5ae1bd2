/*
 * Holds the state of the business setup form and the pure steps that change it. Each change
 * returns a new form and leaves the old one as it was, so the functions can be used as state
 * updaters. Choosing a type brings its usual capabilities along until the user toggles one, and
 * from then on `touched` protects the user's choice. `configBody` finally turns the form into the
 * record to be sent, without the brand texts and colours.
 */
import type { BusinessFlag } from '@/common/records/business';
import type { BusinessRecord } from '@/src/components/records/record-body.pure';
import { businessType, CAPABILITIES } from './business-catalogue';

export interface SetupForm {
  business_type: string;
  business_subtype: string;
  display_name: string;
  currency: string;
  /**
   * A flag that is missing counts as off.
   */
  flags: Readonly<Partial<Record<BusinessFlag, boolean>>>;
  /** The user has chosen capabilities; another type no longer does. */
  touched: boolean;
  /** Texts of the brand profile by their field. */
  profile: Readonly<Record<string, string>>;
  colors: Readonly<Record<string, string>>;
}

export const EMPTY_SETUP: SetupForm = {
  business_type: '',
  business_subtype: '',
  display_name: '',
  currency: 'usd',
  flags: {},
  touched: false,
  profile: {},
  colors: {},
};

export function chooseType(form: SetupForm, business_type: string): SetupForm {
  // A type the catalogue doesn't know has no usual capabilities.
  const usual = businessType(business_type)?.flags ?? [];
  // Subtypes belong to a type, so another type clears the subtype, while choosing the same one
  // again keeps it. The usual flags replace the earlier ones instead of adding to them.
  return {
    ...form,
    business_type,
    business_subtype: form.business_type === business_type ? form.business_subtype : '',
    flags: form.touched ? form.flags : Object.fromEntries(usual.map((flag) => [flag, true])),
  };
}

/**
 * A missing flag is undefined, so its first toggle turns it on.
 */
export const toggleFlag = (form: SetupForm, flag: BusinessFlag): SetupForm => ({
  ...form,
  touched: true,
  flags: { ...form.flags, [flag]: !form.flags[flag] },
});

export const enabled = ({ flags }: SetupForm) => CAPABILITIES.filter(({ key }) => flags[key]);

/**
 * Every capability is sent as an explicit true or false, so one that was never touched is stored
 * as off. Optional texts that are blank become null.
 */
export const configBody = (form: SetupForm): BusinessRecord => ({
  business_type: form.business_type,
  business_subtype: form.business_subtype.trim() || null,
  display_name: form.display_name.trim() || null,
  currency: form.currency,
  ...Object.fromEntries(CAPABILITIES.map(({ key }) => [key, form.flags[key] === true])),
});
