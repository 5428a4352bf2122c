import { isRecord } from '../json/read.ts'

/** What programs are told when they ask which colours they are shown in, as `#rrggbb`. */
export interface TerminalColours {
  foreground: string
  background: string
}

/** The setting in which pages keep the colours of the person's theme. */
export const terminalColoursKey = 'terminal.colours'

const isHexColour = (value: unknown): value is string => typeof value === 'string' && /^#[\da-f]{6}$/i.test(value)

export function parseTerminalColours(value: unknown): TerminalColours | undefined {
  if (!isRecord(value)) return undefined
  const { foreground, background } = value
  return isHexColour(foreground) && isHexColour(background) ? { foreground, background } : undefined
}
