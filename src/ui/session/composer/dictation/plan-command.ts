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
  /** The dictation was stopped by something else than the person, so the text stays and isn't sent. */
  keepDraft: boolean
  /** The dictation goes on, and more text will follow. */
  streaming: boolean
  learn: boolean
  /** The person's setting: send the prompt when the dictation stops. */
  submitOnStop: boolean
  canAutoSubmit: boolean
}

/** Decides what the composer does with dictated text, as a list of steps. */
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

/**
 * Inserts dictated text behind the text that was there when it was said (`draftThen`). What was typed since then stays
 * behind it.
 */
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
