/** The ids of terminals whose view takes the focus when it appears. */
const intents = new Set<string>()

export const markTerminalFocusIntent = (terminalId: string): void => void intents.add(terminalId)

export const hasTerminalFocusIntent = (terminalId: string): boolean => intents.has(terminalId)

/** Removes the mark of a terminal; answers whether it had one. */
export const consumeTerminalFocusIntent = (terminalId: string): boolean => intents.delete(terminalId)

export type TerminalFocusMode = 'take' | 'skip'

/** Decides whether a new view takes the focus. One that was selected only after it appeared leaves the focus alone. */
export const decideTerminalFocusOnMount = (selectedSinceMount: boolean, focusOnMount: boolean): TerminalFocusMode =>
  selectedSinceMount && !focusOnMount ? 'skip' : 'take'
