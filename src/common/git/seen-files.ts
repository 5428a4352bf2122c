/** What somebody saw of a file before they agreed to something. Null where nothing was. */
export interface SeenFile {
  path: string
  /** In the index: its mode, and git's id of its content. */
  staged?: string | null
  /** On the disk: git's id of its content. */
  working?: string | null
}

/** What somebody saw of a checkout before they agreed to something. */
export interface SeenFiles {
  /** When it was read, in milliseconds of the back end's clock: what was written since is new to them. */
  at: number
  /** Those whose content was shown. */
  files?: readonly SeenFile[]
}
