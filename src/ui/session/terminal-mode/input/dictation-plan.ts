export type ComposerAction =
  | { kind: 'stop-stream' | 'submit' | 'cancel-turn' | 'clear-unsupported' }
  | { kind: 'insert' | 'send-text'; text: string }

export interface TerminalDictation {
  /** The spoken command, if the text is one. */
  command?: 'send' | 'cancel' | (string & {}) | undefined
  /** The dictation goes on, and more text will follow. */
  streaming: boolean
  /** Another dictation has stopped this one, so the text stays and isn't sent. */
  keepDraft: boolean
  text: string
  /** The person's setting: send the prompt when the dictation stops. */
  submitOnStop: boolean
  canAutoSubmit: boolean
  /** The text before it was dictated too. */
  followsDictation: boolean
}

const normalise = (text: string) => text.replace(/\s+/g, ' ').trim()

/** Decides what is done with dictated text, as a list of steps. */
export function composerActionList({
  command,
  streaming,
  keepDraft,
  text: heard,
  submitOnStop,
  canAutoSubmit,
  followsDictation,
}: TerminalDictation): ComposerAction[] {
  if (command === 'send' && keepDraft) return []
  if (command !== undefined) {
    const kind = command === 'send' ? 'submit' : command === 'cancel' ? 'cancel-turn' : 'clear-unsupported'
    return [...(streaming ? [{ kind: 'stop-stream' } as const] : []), { kind }]
  }
  const text = normalise(heard)
  if (text === '') return []
  const insert = { kind: 'insert', text: followsDictation ? ` ${text}` : text } as const
  if (streaming || !submitOnStop || !canAutoSubmit || keepDraft) return [insert]
  return followsDictation ? [insert, { kind: 'submit' }] : [{ kind: 'send-text', text }]
}

/** A step on the program's input line. The view carries out the other steps itself. */
export type InputLineAction = { kind: 'insert'; text: string } | { kind: 'submit' }

export interface ComposerActionQueue {
  push(action: InputLineAction): void
  /** While it is held, the queue starts no action. @uncalled */
  setHeld(isHeld: boolean): void
  clear(): void
}

/** Carries out steps one after another. When one is refused, the rest is dropped: it would land in the wrong place. */
export function createComposerActionQueue({
  insert,
  submit,
  onRefused,
}: {
  insert: (text: string) => Promise<boolean>
  submit: () => Promise<boolean>
  /** Gets the text that didn't reach the input line. */
  onRefused: (text: string) => void
}): ComposerActionQueue {
  let queue: InputLineAction[] = []
  let isHeld = false
  let running: object | undefined

  async function run(): Promise<void> {
    if (running || isHeld) return
    const action = queue.shift()
    if (!action) return
    const mark = (running = {})
    let isDone = false
    try {
      isDone = action.kind === 'insert' ? await insert(action.text) : await submit()
    } catch {
      // A failure counts as a refusal, so the text goes back to the person.
    }
    // The plan was cleared meanwhile, and another action may be running.
    if (running !== mark) return
    running = undefined
    if (!isDone) {
      const lost = [action, ...queue].map((each) => (each.kind === 'insert' ? each.text : '')).join('')
      queue = []
      onRefused(lost.trim())
    }
    void run()
  }

  return {
    push(action) {
      queue.push(action)
      void run()
    },
    setHeld(next) {
      isHeld = next
      void run()
    },
    clear() {
      queue = []
      running = undefined
    },
  }
}
