import { createPageValue } from '#ui/foundation/page-value.ts'
import { holdUnsavedWork } from '#ui/foundation/unsaved-work.ts'

export type DictationPhase = 'recording' | 'transcribing'

/**
 * What happens to the text at the end: `keep-draft` leaves it in the prompt, `follow-setting` may send it, as the
 * person has set.
 */
export type StopReason = 'keep-draft' | 'follow-setting'

export interface DictationRegistration {
  /** Undefined until the microphone is open: who begins to speak earlier would lose their first words. */
  phase: DictationPhase | undefined
  /** The name of the place that gets the text; null while it has none. */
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

/** Makes this the page's only dictation. The one before it is stopped, and its text stays where it was written. */
export function createDictationRegistration(registration: DictationRegistration): DictationHandle {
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

/** The page's dictation, for parts of the window that show or stop it. */
export const dictationController = {
  read: active.read,
  subscribe: active.subscribe,
  partial: { read: partialText.read, subscribe: partialText.subscribe },
  /** Stops the running dictation; answers false when there was none. */
  stop(reason: StopReason = 'follow-setting'): boolean {
    const dictation = active.read()
    dictation?.stop(reason)
    return dictation !== undefined
  },
}
