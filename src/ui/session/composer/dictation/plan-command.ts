import type { DictationOutcome } from '#ui/voice/dictation/dictation-ledger.ts'

export type SpokenCommand = 'send' | (string & {})

export type DictationStep =
  | { kind: 'cancel-stream' }
  | { kind: 'command'; command: SpokenCommand }
  | { kind: 'change'; next: string }
  | { kind: 'record'; outcome: DictationOutcome }
  | { kind: 'submit'; text: string }

export interface DictationResult {
  command?: SpokenCommand | undefined
  outcome: DictationOutcome
  /** The dictation was stopped for something else: the text stays, and nothing is sent. */
  keepDraft: boolean
  /** More is still being heard. */
  streaming: boolean
  learn: boolean
  /** The person wants a prompt sent when they stop speaking. */
  submitOnStop: boolean
  canAutoSubmit: boolean
}

/** What the composer does, in order, with what was heard. */
export function planComposerCommand({
  command,
  outcome,
  keepDraft,
  streaming,
  learn,
  submitOnStop,
  canAutoSubmit,
}: DictationResult): DictationStep[] {
  if ((command === 'send' || command === 'clear') && keepDraft) return []
  if (command !== undefined)
    return [...(streaming ? [{ kind: 'cancel-stream' } as const] : []), { kind: 'command', command }]
  const { next } = outcome
  const submits = !streaming && submitOnStop && canAutoSubmit && !keepDraft
  return [
    { kind: 'change', next },
    ...(learn ? [{ kind: 'record', outcome } as const] : []),
    ...(submits ? [{ kind: 'submit', text: next } as const] : []),
  ]
}

/** Spoken words go behind what stood in the prompt when they were said. What was typed on since then stays whole. */
export function insertSpoken(spoken: string, text: string, draftThen = text): string {
  const said = text.startsWith(draftThen) ? draftThen.length : text.length
  const isInWord = /^[\p{L}\p{N}]/u.test(text.slice(said))
  const end = isInWord ? text.slice(0, said).search(/[\p{L}\p{N}]*$/u) : said
  const [before, after] = [text.slice(0, end), text.slice(end)]
  return [
    before,
    before === '' || /\s$/.test(before) ? '' : ' ',
    spoken,
    after === '' || /^[\s.,;:!?)]/.test(after) ? '' : ' ',
    after,
  ].join('')
}
