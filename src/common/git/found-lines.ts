import type { LineRange } from '#common/reviews/follow-lines.ts'

/** Lines of a file, as somebody has seen them. */
export interface LinesRequest extends LineRange {
  path: string
  /** The text that has them; without one, that of the `revision`, or of the working copy. */
  text?: string
  revision?: string
  /** The commit in which they are looked for; without one, the working copy. */
  at?: string
}

/** Where the lines are now. `isLeft`: some of them are still there. Otherwise the range is what took their place. */
export interface FoundLines extends LineRange {
  /** The file may have been renamed. */
  path: string
  isLeft: boolean
}
