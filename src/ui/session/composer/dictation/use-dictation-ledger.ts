/*
 * Connects the draft of a composer with a ledger of dictated phrases. `onDictated` fills the
 * ledger, `prepareSend` compares it with the text to be sent, and only `accept` passes the result
 * to `learn`, so a prompt that is never accepted teaches nothing.
 */
import { createContext, use, useMemo } from 'react'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import type { DictationLearning } from '../sending/chat-sender.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import {
  createDictationLedger,
  type AnalyzeDictation,
  type DictationOutcome,
  type HeardAndWritten,
} from '#ui/voice/dictation/dictation-ledger.ts'

/** What the composers tell the voice engine, so that it learns from corrections. */
export interface VoiceLearning {
  analyze: AnalyzeDictation
  learn: (pairs: readonly HeardAndWritten[]) => void
}

/** Null in pages without dictation. */
export const VoiceLearningContext = createContext<VoiceLearning | null>(null)

/** The ledger of one composer. */
export function useDictationLedger(readDraft: () => string) {
  const learning = useLatest(use(VoiceLearningContext))
  const draft = useLatest(readDraft)
  return useMemo(() => {
    const ledger = createDictationLedger((...dictated) => learning.current?.analyze(...dictated) ?? [])
    return {
      onDictated(this: void, outcome: DictationOutcome) {
        try {
          ledger.record(outcome)
        } catch (err) {
          // Only logged, so that a failed record doesn't keep `DictationButton` from the steps
          // after it, such as the submit.
          pageLog('composer', 'a dictation was not recorded', { err }, 'warn')
        }
      },
      // A caller that notices the send only by the emptied draft must pass the earlier text,
      // because the default reads the draft as it is now.
      prepareSend(this: void, text = draft.current()): DictationLearning | null {
        if (ledger.isEmpty()) return null
        const prepared = ledger.prepare(text)
        return { accept: () => learning.current?.learn(prepared.accept()) }
      },
      resetLedger: () => ledger.reset(),
    }
  }, [learning, draft])
}
