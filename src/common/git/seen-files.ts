/** What somebody saw of a file before they agreed to something. Null where nothing was. */
export interface SeenFile {
  path: string
  /** The file in the index: its mode, and git's id of its content. */
  staged?: string | null
  /** The file on the disk: git's id of its content. */
  working?: string | null
}

/** What somebody saw of a checkout before they agreed to something. */
export interface SeenFiles {
  /** When the checkout was read, in milliseconds of the back end's clock: what was written since is new to them. */
  at: number
  /** The files whose content was shown. */
  files?: readonly SeenFile[]
}
