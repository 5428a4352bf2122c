import { parentToolCallOf } from '#common/agents/tool-call-meta.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { promptFromUpdates, userContentOf, type RebuiltPrompt } from './prompt-from-updates.ts'

export type ForkCutPoint =
  | { kind: 'not-user-message' }
  /** There is nothing before the message that a fork could keep. */
  | { kind: 'first' }
  /** The agent has named nothing before the message by which it could cut there. */
  | { kind: 'no-cut' }
  | {
      kind: 'fork'
      /** The last message that the fork keeps. */
      messageId: string
      kept: SequencedUpdate[]
      message: RebuiltPrompt
      /** When that message was sent, in milliseconds. */
      cutAt: number | null
    }

/** Where a conversation is cut to go on from before one of the user's messages. */
export function forkCutPoint(entries: readonly SequencedUpdate[], seq: number): ForkCutPoint {
  const place = entries.findIndex((entry) => entry.seq === seq)
  const entry = entries[place]
  if (!entry || !isUserMessage(entry.update)) return { kind: 'not-user-message' }
  let start = place
  if (entry.update.type !== 'user_prompt') while (isChunkAt(entries, start - 1)) start--
  let keptCount = start
  while (entries[keptCount - 1]?.update.type === 'shared_context_update') keptCount--

  const kept = entries.slice(0, keptCount)
  const lastUserMessage = kept.findLastIndex(({ update }) => isUserMessage(update))
  if (lastUserMessage === -1) return { kind: 'first' }
  const messageId = kept
    .slice(lastUserMessage)
    .toReversed()
    .map(({ update }) => messageIdOf(update))
    .find(Boolean)
  if (!messageId) return { kind: 'no-cut' }

  const later = entries.slice(start)
  const laterPrompts = new Set(later.flatMap(({ update }) => settledPromptOf(update) ?? []))
  return {
    kind: 'fork',
    messageId,
    kept: kept.filter(({ update }) => update.type !== 'prompt_queued' || !laterPrompts.has(update.promptId)),
    message: messageAt(entries, start),
    cutAt: later.map(({ at }) => Date.parse(at ?? '')).find((time) => !Number.isNaN(time)) ?? null,
  }
}

const isUserMessage = (update: SessionUpdate) => update.type === 'user_prompt' || userContentOf(update) !== undefined

const isChunkAt = (entries: readonly SequencedUpdate[], place: number) =>
  entries[place] !== undefined && userContentOf(entries[place].update) !== undefined

/**
 * The agent's id of a message. Messages of subagents have none here, because they are in conversations of their own.
 */
function messageIdOf(entry: SessionUpdate): string | undefined {
  if (entry.type !== 'session_update') return undefined
  const { update } = entry
  return parentToolCallOf(update._meta) ? undefined : textOf(recordOf(update)?.messageId)
}

const settledPromptOf = (update: SessionUpdate) =>
  update.type === 'user_prompt' || update.type === 'prompt_dropped' ? update.promptId : undefined

function messageAt(entries: readonly SequencedUpdate[], start: number): RebuiltPrompt {
  const { update } = entries[start]!
  if (update.type === 'user_prompt') return { text: update.text, attachments: update.attachments ?? [] }
  const end = entries.findIndex((_, place) => place > start && !isChunkAt(entries, place))
  return promptFromUpdates(entries.slice(start, end === -1 ? undefined : end))
}
