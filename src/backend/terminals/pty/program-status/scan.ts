import { sequenceAt, type EscapeSequence } from '#backend/terminals/screens/escape-sequences.ts'
import type { ProgramState, ProgramStatus } from '#common/terminal/program-status.ts'
import { parseClearedStatus, parsePercent, parseProgramStatus } from './parse.ts'

/** What a sequence in a program's output says about the program. */
export type ProgramStatusEvent =
  | { kind: 'status'; status: ProgramStatus }
  /** The program takes back the status with this id. */
  | { kind: 'cleared'; id: string }
  /** The shell shows its prompt, so whatever ran before has ended. */
  | { kind: 'prompt' }

export interface ScanResult {
  /** Whether the sequence may go on in the next output. Then the text from here on must be kept. */
  pending: boolean
  /** Where to continue the scan. */
  next: number
  event?: ProgramStatusEvent
}

/**
 * The sequence with which programs report their status: `ESC ] 7501 ; state=…:… BEL`. With `ESC ] 7501 ; ? BEL` they
 * ask whether anyone reads it; the answer is the question itself.
 */
const statusCommand = '7501;'
export const programStatusQuery = `${statusCommand}?`
export const programStatusAnswer = `\x1b]${programStatusQuery}\x1b\\`

/** Operating system commands that say something about a program, each with the function that reads its text. */
const introducers: [command: string, read: (body: string) => ProgramStatusEvent | undefined][] = [
  [statusCommand, (body) => asEvent(parseProgramStatus(body)) ?? asCleared(parseClearedStatus(body))],
  // The progress bar that many build tools and agents know.
  ['9;4;', (body) => asEvent(parseProgress(body))],
  // Marks that shells set around their prompt.
  ['133;A', () => ({ kind: 'prompt' })],
]

const maxSequenceBytes = 8192

/** Reads the sequence that begins at `index`, where an escape character stands. */
export function scanProgramStatusSequence(text: string, index: number): ScanResult {
  const sequence = sequenceAt(text, index)
  if (!sequence) {
    if (text.length - index < maxSequenceBytes) return { pending: true, next: index }
    // Given up; a last escape character may begin the next one.
    return { pending: false, next: text.endsWith('\x1b') ? text.length - 1 : text.length }
  }
  const event = readProgramStatus(sequence)
  return { pending: false, next: sequence.end, ...(event && { event }) }
}

/** What a complete sequence says about a program, if anything. */
export function readProgramStatus({ name, body }: EscapeSequence): ProgramStatusEvent | undefined {
  const known = name === ']' ? introducers.find(([command]) => body.startsWith(command)) : undefined
  if (!known || Buffer.byteLength(body) > maxSequenceBytes) return undefined
  return known[1](body.slice(known[0].length))
}

/** Finds statuses of programs in output that arrives in pieces. */
export class ProgramStatusScanner {
  #held = ''

  scan(data: string): ProgramStatusEvent[] {
    const text = this.#held + data
    this.#held = ''
    const events: ProgramStatusEvent[] = []
    for (let index = text.indexOf('\x1b'); index !== -1;) {
      const { pending, next, event } = scanProgramStatusSequence(text, index)
      if (event) events.push(event)
      if (pending) {
        this.#held = text.slice(next)
        break
      }
      index = text.indexOf('\x1b', next)
    }
    return events
  }
}

const asEvent = (status: ProgramStatus | undefined): ProgramStatusEvent | undefined =>
  status && { kind: 'status', status }
const asCleared = (id: string | undefined): ProgramStatusEvent | undefined =>
  id === undefined ? undefined : { kind: 'cleared', id }

const progressStates: readonly ProgramState[] = ['idle', 'working', 'error', 'working', 'blocked']

/** Reads `state;percent`, with the states none, running, failed, running without a known end, and paused. */
function parseProgress(body: string): ProgramStatus | undefined {
  const [code = '', percent] = body.split(';')
  const state = /^[0-4]$/.test(code) ? progressStates[Number(code)] : undefined
  if (!state) return undefined
  const progress = code === '1' || code === '4' ? parsePercent(percent) : undefined
  return { id: 'progress', state, ...(progress !== undefined && { progress }) }
}
