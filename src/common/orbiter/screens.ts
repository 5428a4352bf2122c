/** A terminal's screen as its Orbiter keeps it, in three forms: to draw, to read, and as lines that keep their number. */

/** Says how much of the output a reading of the screen reflects. */
export interface ScreenHeader {
  /** The last output in it. */
  throughSeq: number
  /** The output from which the model was built, at least 1; above 1 when older output was lost. */
  sinceSeq: number
  alternate: boolean
}

export interface ScreenModel extends ScreenHeader {
  cols: number
  rows: number
  /** Escape text that draws the screen with its scrollback, cursor and attributes on a cleared terminal. */
  rendered: string
  /** Output bytes after the drawn screen, such as the first half of an escape sequence; written after it. */
  continuationB64: string
}

export interface ScreenText extends ScreenHeader {
  text: string
}

/** A place in the numbered lines; numbers hold within one epoch. */
export interface ScreenMark {
  epoch: number
  line: number
}

/** first ≤ from ≤ end and first ≤ mutableFrom ≤ end. On the alternate screen `from` is `end`. */
export interface ScreenLines extends ScreenHeader {
  /** The run of the numbering, from 1: a new epoch means that it started again. */
  epoch: number
  /** The oldest line that is still held. */
  first: number
  /** The number of the first returned line. */
  from: number
  /** The number after the last line. */
  end: number
  /** The first line that may still change. */
  mutableFrom: number
  /** The last line is still being written. */
  open: boolean
  /** Lines that were asked for are no longer held. */
  truncated: boolean
  lines: string[]
}
