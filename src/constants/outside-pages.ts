/** Pages of the product outside the app. They open in the system browser. */
export const OUTSIDE_PAGES = {
  documentation: process.env.NEXT_PUBLIC_BRIMLET_DOCS_URL || 'https://docs.brimlet.invalid',
  contact: process.env.NEXT_PUBLIC_BRIMLET_CONTACT_URL || 'https://brimlet.invalid/contact',
  legal: process.env.NEXT_PUBLIC_BRIMLET_LEGAL_URL || 'https://brimlet.invalid/legal',
  download: process.env.NEXT_PUBLIC_BRIMLET_DOWNLOAD_URL || 'https://brimlet.invalid/download',
};
