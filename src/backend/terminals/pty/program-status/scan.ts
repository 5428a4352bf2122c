import { sequenceAt, type EscapeSequence } from '#backend/terminals/screens/escape-sequences.ts'
import type { ProgramState, ProgramStatus } from '#common/terminal/program-status.ts'
import { parseClearedStatus, parsePercent, parseProgramStatus } from './parse.ts'

/** What a program's output says beside its text. */
export type ProgramStatusEvent =
  | { kind: 'status'; status: ProgramStatus }
  /** Nothing is to be said of the source any more. */
  | { kind: 'cleared'; id: string }
  /** The shell draws its prompt: whatever ran before has ended. */
  | { kind: 'prompt' }

export interface ScanResult {
  /** The sequence may go on in the next output: keep the text from here. */
  pending: boolean
  /** Where to scan on. */
  next: number
  event?: ProgramStatusEvent
}

/** Programs write `ESC ] 7501 ; state=…:… BEL`, and ask with `ESC ] 7501 ; ? BEL` whether anyone reads it. The answer is the question itself. */
const statusCommand = '7501;'
export const programStatusQuery = `${statusCommand}?`
export const programStatusAnswer = `\x1b]${programStatusQuery}\x1b\\`

/** Operating system commands that tell something of a program, with what reads their text. */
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

/** What a whole sequence says of a program, if anything. */
export function readProgramStatus({ name, body }: EscapeSequence): ProgramStatusEvent | undefined {
  const known = name === ']' ? introducers.find(([command]) => body.startsWith(command)) : undefined
  if (!known || Buffer.byteLength(body) > maxSequenceBytes) return undefined
  return known[1](body.slice(known[0].length))
}

/** Finds what programs say in output that arrives in pieces. */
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

/** `state;percent`, with the states none, running, failed, running without an end in sight, and paused. */
function parseProgress(body: string): ProgramStatus | undefined {
  const [code = '', percent] = body.split(';')
  const state = /^[0-4]$/.test(code) ? progressStates[Number(code)] : undefined
  if (!state) return undefined
  const progress = code === '1' || code === '4' ? parsePercent(percent) : undefined
  return { id: 'progress', state, ...(progress !== undefined && { progress }) }
}
