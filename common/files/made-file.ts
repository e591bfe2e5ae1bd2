/** A file of some computer, as the record of what an agent made names it. */
export interface MadeFile {
  path: string;
  madeAt?: string;
}
