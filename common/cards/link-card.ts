/** What a page on the web says about itself, for the preview of a link to it. */
export interface LinkCard {
  /** The page that was read, after redirects. */
  url: string;
  title: string | null;
  description: string | null;
  image: string | null;
  /** Its host, as people write it. */
  site: string;
}
