import { createPageValue } from '#ui/foundation/page-value.ts'
import { holdUnsavedWork } from '#ui/foundation/unsaved-work.ts'

export type DictationPhase = 'recording' | 'transcribing'

/** `keep-draft`: the text stays in the prompt, and nothing is sent. `follow-setting`: what the person wants at the end. */
export type StopReason = 'keep-draft' | 'follow-setting'

export interface DictationRegistration {
  /** Nothing until the microphone is open: whoever is told earlier that they are heard loses their first words. */
  phase: DictationPhase | undefined
  /** Where the text goes, as people call it. */
  target: string | null
  stop: (reason: StopReason) => void
  isOnScreen: () => boolean
}

export interface DictationHandle {
  setPhase(phase: DictationPhase): void
  /** @uncalled */
  setTarget(target: string | null): void
  setPartial(text: string): void
  release(): void
}

/** The one dictation of this page. */
const active = createPageValue<DictationRegistration | undefined>(undefined)
const partialText = createPageValue('')
let activeToken: object | undefined

/** Makes it the page's dictation. The one before it is stopped, and leaves its text where it went. */
export function registerDictation(registration: DictationRegistration): DictationHandle {
  const token = {}
  // Until it is written, speech exists only in this page.
  const releasePage = holdUnsavedWork()
  const previous = active.read()
  activeToken = token
  active.set({ ...registration })
  partialText.set('')
  previous?.stop('keep-draft')

  const change = (part: Partial<DictationRegistration>) => {
    const now = active.read()
    if (activeToken !== token || !now) return
    const isSame = Object.entries(part).every(([name, value]) => now[name as keyof typeof part] === value)
    if (!isSame) active.set({ ...now, ...part })
  }
  return {
    setPhase: (phase) => change({ phase }),
    setTarget: (target) => change({ target }),
    setPartial(text) {
      if (activeToken === token) partialText.set(text)
    },
    release() {
      releasePage()
      if (activeToken !== token) return
      activeToken = undefined
      active.set(undefined)
      partialText.set('')
    },
  }
}

/** What the window shows of the dictation, wherever that runs. */
export const dictationController = {
  read: active.read,
  subscribe: active.subscribe,
  partial: { read: partialText.read, subscribe: partialText.subscribe },
  /** Answers whether one was under way. */
  stop(reason: StopReason = 'follow-setting'): boolean {
    const dictation = active.read()
    dictation?.stop(reason)
    return dictation !== undefined
  },
}
