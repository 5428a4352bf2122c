/** A checkout. */
export interface Place {
  root: string
  /** Its own git folder. */
  gitDir: string
  /** In bytes. */
  hashLength: number
}

/** Large enough for some million files. */
export const maxIndexBytes = 1024 * 1024 * 1024
