/*
 * Finds a thread's title by feeding records to a fold that stops at the first prompt it meets. The
 * fold's state can be saved and restored, so reading can go on later. `titlePart` shrinks a record
 * to what the fold would look at, in a shape that `accept` reads like the original.
 */
import { isTextOrNull } from '#common/json/checks.ts'
import { recordOf } from '#common/json/read.ts'
import type { FoldFactory } from '#backend/agents/adapters/members/transcripts.ts'
import { promptTitleOf } from '#backend/agents/adapters/shared/prompt-title.ts'
import { completedItemOf, eventOf, partTextsOf } from './records.ts'

/** Finds a thread's title: its first prompt. */
export function createTitleFold(kept = { title: null as string | null, seenEntry: false, sealed: false }) {
  const complete = () => kept.title !== null || kept.sealed
  return {
    accept(record: unknown) {
      if (complete()) return
      // `first_user_message` counts in the first record alone. After that, the older event goes
      // before the finished item.
      kept.title =
        (kept.seenEntry ? null : promptTitleOf(recordOf(record)?.first_user_message)) ??
        promptTitleOf(eventOf(record, 'user_message')?.message) ??
        promptTitleOf(partTextsOf(completedItemOf(record, 'UserMessage')?.content).join('\n'))
      kept.seenEntry = true
    },
    value: () => kept.title,
    complete,
    // Ends the search even without a title, so that later records can't supply one.
    finishPrefix: () => void (kept.sealed = true),
    toState: () => ({ version: 2, ...kept }),
  }
}

/** The part of a record that the title is made from. */
export function titlePart(record: unknown): unknown {
  const first = recordOf(record)?.first_user_message
  const message = eventOf(record, 'user_message')?.message
  const typed = message ?? partTextsOf(completedItemOf(record, 'UserMessage')?.content).join('\n')
  if (first === undefined && !typed) return undefined
  return { first_user_message: promptTitleOf(first), ...userMessage(promptTitleOf(typed)) }
}

const userMessage = (message: string | null) => ({ type: 'event_msg', payload: { type: 'user_message', message } })

export const titleFolds: FoldFactory<string | null> = {
  create: () => createTitleFold(),
  fromState(state) {
    const { version, title, seenEntry, sealed } = recordOf(state) ?? {}
    // A state of another version or shape gives null, not a fold with wrong fields.
    const isOurs = version === 2 && isTextOrNull(title) && typeof seenEntry === 'boolean' && typeof sealed === 'boolean'
    return isOurs ? createTitleFold({ title, seenEntry, sealed }) : null
  },
}
