/** Pages of the product outside the app. They open in the system browser, and are offered where the build names them. */
export const OUTSIDE_PAGES = {
  documentation: process.env.NEXT_PUBLIC_BRIMLET_DOCS_URL,
  contact: process.env.NEXT_PUBLIC_BRIMLET_CONTACT_URL,
  legal: process.env.NEXT_PUBLIC_BRIMLET_LEGAL_URL,
  download: process.env.NEXT_PUBLIC_BRIMLET_DOWNLOAD_URL,
};
