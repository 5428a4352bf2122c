/** Terminals whose views take the focus when they come. */
const intents = new Set<string>()

export const markTerminalFocusIntent = (terminalId: string): void => void intents.add(terminalId)

export const hasTerminalFocusIntent = (terminalId: string): boolean => intents.has(terminalId)

/** True once for each mark. */
export const consumeTerminalFocusIntent = (terminalId: string): boolean => intents.delete(terminalId)

export type TerminalFocusMode = 'take' | 'skip'

/** A view that was chosen after it came leaves the focus where the person has it. */
export const decideTerminalFocusOnMount = (selectedSinceMount: boolean, focusOnMount: boolean): TerminalFocusMode =>
  selectedSinceMount && !focusOnMount ? 'skip' : 'take'
