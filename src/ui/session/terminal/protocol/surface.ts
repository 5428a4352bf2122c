export interface TerminalSize {
  cols: number
  rows: number
}

/** What a view's session does with the widget that shows its terminal. */
export interface TerminalSurface {
  write(data: string, parsed: () => void): void
  /** Writes what a view begins with, or goes on with after a while. Whoever reads older lines keeps their place. */
  replay(data: string, parsed: () => void): void
  /** Holds for what is written from now on. */
  showSize(size: TerminalSize): void
  /** The size that fits the view, within what a terminal takes; nothing while it isn't laid out. */
  measure(): TerminalSize | undefined
  /** Whether the widget could hold more lines than it has. */
  hasRoomForHistory(): boolean
}
