export type ComposerAction =
  | { kind: 'stop-stream' | 'submit' | 'cancel-turn' | 'clear-unsupported' }
  | { kind: 'insert' | 'send-text'; text: string }

export interface TerminalDictation {
  /** A command that was spoken. */
  command?: 'send' | 'cancel' | (string & {}) | undefined
  /** More is still being heard. */
  streaming: boolean
  /** Another dictation has stopped this one: its text stays, and nothing is sent. */
  keepDraft: boolean
  text: string
  /** The person wants the prompt sent when they stop speaking. */
  submitOnStop: boolean
  canAutoSubmit: boolean
  /** Text of an earlier dictation stands before it. */
  followsDictation: boolean
}

const normalise = (text: string) => text.replace(/\s+/g, ' ').trim()

/** What to do, in order, with what was heard. */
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

/** What is done on the program's input line; the view does the rest itself. */
export type InputLineAction = { kind: 'insert'; text: string } | { kind: 'submit' }

export interface ComposerActionQueue {
  push(action: InputLineAction): void
  /** While it is held, nothing begins. @uncalled */
  setHeld(isHeld: boolean): void
  clear(): void
}

/** Does one action after the other. When one is refused, those behind it would land in the wrong place. */
export function createComposerActionQueue({
  insert,
  submit,
  onRefused,
}: {
  insert: (text: string) => Promise<boolean>
  submit: () => Promise<boolean>
  /** Gets the text that has not reached the line. */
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
      // As good as a refusal: the text goes back to the person.
    }
    // Cleared meanwhile, so that somebody else may be at it.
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
