/** A checkout. */
export interface Place {
  root: string
  /** The git folder of the worktree itself. */
  gitDir: string
  /** The folder of its hooks, which may lie among its files. */
  hooks: string
  /** In bytes. */
  hashLength: number
}

/** A path of git with one character for each byte, for a person or for an argument. */
export const readableName = (path: string) => Buffer.from(path, 'latin1').toString()

/** The way back. */
export const byteName = (path: string) => Buffer.from(path).toString('latin1')
