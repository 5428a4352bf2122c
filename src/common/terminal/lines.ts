/** Where a reader of a terminal's lines stands. Numbers hold within their source, and within an Orbiter's epoch. */
export type LineMark = { source: 'mirror'; line: number } | { source: 'orbiter'; epoch: number; line: number }

export interface TerminalLinesRequest {
  /** How many lines. */
  lines: number
  /** Only lines from this mark on. */
  afterLine?: LineMark
}

export interface TerminalLinesResult {
  lines: string[]
  /** The place of the first returned line. */
  firstLine: LineMark
  /** The place to pass as `afterLine` in the next read. */
  nextLine: LineMark
  /** Lines after the caller's mark are no longer kept, or the mark can't be used. */
  truncated: boolean
  screen: 'alternate' | 'normal'
  source: LineMark['source']
}
