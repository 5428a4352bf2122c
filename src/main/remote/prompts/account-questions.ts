import { randomUUID } from 'node:crypto'
import {
  parseAccountChoice,
  type AccountChoice,
  type AccountChoiceNotice,
  type AccountQuestion,
} from '#common/remote/account-choice.ts'
import { rejectOnAbort, throwIfCancelled } from '#common/async/cancellation.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { NativeChannels } from '../../native/channels.ts'
import type { AskAccountChoice } from '../sync/account-decider.ts'
import { createWindowPrompts, type WindowPromptPorts } from './window-prompts.ts'

export interface AccountQuestions {
  /** Asks in this window; without it, in the one that the person used last. The question goes when `signal` fires. */
  askerFor: (config: ConnectionConfig, windowId: number | undefined, signal: AbortSignal) => AskAccountChoice
  channels: NativeChannels
}

/** Asks the person whose account the server of another machine is to use. */
export function createAccountQuestions(ports: WindowPromptPorts): AccountQuestions {
  const prompts = createWindowPrompts<AccountChoiceNotice & { configId: string }, AccountChoice | 'withdrawn'>(ports, {
    events: { show: windowEvents.accountChoice, dismiss: windowEvents.accountChoiceDismiss },
    channels: { ack: 'native:remote:ack-account-choice', answer: 'native:remote:answer-account-choice' },
    parseAnswer: parseAccountChoice,
    withdrawn: 'withdrawn',
  })
  /** The open questions by what they ask, since several windows may connect to one host at a time. */
  const open = new Map<string, ReturnType<typeof prompts.ask>>()

  return {
    channels: prompts.channels,
    askerFor:
      ({ id: configId }, windowId, signal) =>
      async (question: AccountQuestion) => {
        const key = JSON.stringify([configId, question])
        for (;;) {
          throwIfCancelled(signal)
          const asked = open.getOrInsertComputed(key, () =>
            prompts.ask({ ...question, id: randomUUID(), configId }, windowId, signal).finally(() => open.delete(key)),
          )
          const answer = await rejectOnAbort(asked, signal)
          // Whoever asked first has given up. The others still want to know.
          if (answer !== 'withdrawn') return answer ?? 'unavailable'
        }
      },
  }
}
