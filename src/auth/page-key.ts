/** Stands in pages where the service's own key would; the page server puts that one in its place. */
export const PAGE_KEY = 'brimlet-page';
