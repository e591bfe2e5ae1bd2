/** A setting with which an app runs on this computer. */
export interface LocalVariable {
  key: string;
  value: string;
  /** The file whose definition holds. */
  file: string;
  exported: boolean;
  /** Its quote is never closed. */
  isOpen?: boolean;
  /** It was defined before, in an earlier file or line. */
  shadowed: boolean;
}
