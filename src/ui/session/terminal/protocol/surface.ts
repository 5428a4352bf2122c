export interface TerminalSize {
  cols: number
  rows: number
}

/** What a view's session needs of the widget that shows its terminal. */
export interface TerminalSurface {
  write(data: string, parsed: () => void): void
  /**
   * Writes the output with which a view begins or continues. The scroll position of somebody who reads older lines is
   * kept.
   */
  replay(data: string, parsed: () => void): void
  /** Sets the size for all output that is written after it. */
  showSize(size: TerminalSize): void
  /** The size that fits the view, within the limits of a terminal; undefined while the view isn't laid out. */
  measure(): TerminalSize | undefined
  /** Whether the widget could keep more lines than it has. */
  hasRoomForHistory(): boolean
}
