/** Pages of the product outside the app. They open in the system browser, and are offered where the build names them. */
export const OUTSIDE_PAGES = {
  documentation: process.env.NEXT_PUBLIC_BRIMLET_DOCS_URL,
  contact: process.env.NEXT_PUBLIC_BRIMLET_CONTACT_URL,
  /** Where other users help; an invitation link. */
  community: process.env.NEXT_PUBLIC_BRIMLET_COMMUNITY_URL,
  /** Where a call with the makers is booked. */
  booking: process.env.NEXT_PUBLIC_BRIMLET_BOOKING_URL,
  legal: process.env.NEXT_PUBLIC_BRIMLET_LEGAL_URL,
  download: process.env.NEXT_PUBLIC_BRIMLET_DOWNLOAD_URL,
  /** Where a browser gets the Brimlet extension. */
  extension: process.env.NEXT_PUBLIC_BRIMLET_EXTENSION_URL,
};

/** The address that questions can be sent to by e-mail. */
export const SUPPORT_EMAIL = process.env.NEXT_PUBLIC_BRIMLET_SUPPORT_EMAIL;
