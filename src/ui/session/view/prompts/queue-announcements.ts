import { useEffect, useRef } from 'react'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TranscriptEntry, UserEntry } from '#ui/session/transcript/stream/entries.ts'
import type { QueuedPrompt } from '#ui/session/transcript/stream/stream-state.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'

/** The state of a session's queue at one moment. */
export interface QueueSnapshot {
  /** The queued prompts by id; true for those that wait for the end of the turn. */
  rows: ReadonlyMap<string, boolean>
  /** The number of rows that the transcript had. */
  seen: number
  /** The ids of prompts that have left the queue and aren't in the transcript yet. */
  awaiting: ReadonlySet<string>
}

type Announcement = Extract<PlainMessageKey, 'chat.announce.steered' | 'chat.announce.afterTurn'>

/** The announcements for changes of the queue, each only once. The first state has none. */
export function queueAnnouncementKeys(
  before: QueueSnapshot | undefined,
  queued: readonly QueuedPrompt[],
  entries: readonly TranscriptEntry[],
): { keys: ReadonlySet<Announcement>; snapshot: QueueSnapshot } {
  const rows = new Map(queued.map(({ promptId, waitsForTurnEnd = false }) => [promptId, waitsForTurnEnd]))
  const awaiting = new Set<string>()
  const snapshot = { rows, seen: entries.length, awaiting }
  const keys = new Set<Announcement>()
  if (!before) return { keys, snapshot }

  const isSteered = ({ steered }: UserEntry) => steered === true
  if (before.awaiting.size > 0) {
    const arrived = entries.slice(before.seen).filter((entry) => entry.type === 'user')
    if (arrived.some((entry) => isSteered(entry) && before.awaiting.has(entry.promptId ?? ''))) {
      keys.add('chat.announce.steered')
    }
    if (arrived.length === 0) for (const promptId of before.awaiting) awaiting.add(promptId)
  }
  for (const promptId of before.rows.keys()) {
    if (rows.has(promptId)) continue
    const entry = entries.findLast((row) => row.type === 'user' && row.promptId === promptId) as UserEntry | undefined
    if (!entry) awaiting.add(promptId)
    else if (isSteered(entry)) keys.add('chat.announce.steered')
  }
  for (const { limitContinue, origin, promptId, turnRetry, waitsForTurnEnd } of queued) {
    const isOwn = !limitContinue && !turnRetry && origin?.kind !== 'session'
    if (isOwn && waitsForTurnEnd && !before.rows.get(promptId)) keys.add('chat.announce.afterTurn')
  }
  return { keys, snapshot }
}

interface QueueAnnouncementOptions {
  sessionId: string
  queued: readonly QueuedPrompt[]
  entries: readonly TranscriptEntry[]
  enabled: boolean
  /** The person works in this view. */
  active: boolean
}

/** Tells screen reader users what becomes of their queued prompts. */
export function useQueueAnnouncements({ sessionId, queued, entries, enabled, active }: QueueAnnouncementOptions): void {
  const t = useTranslation()
  const last = useRef<{ sessionId: string; queued: readonly QueuedPrompt[]; snapshot: QueueSnapshot }>(undefined)
  useEffect(() => {
    const before = last.current?.sessionId === sessionId ? last.current : undefined
    if (before?.queued === queued && before.snapshot.awaiting.size === 0) return
    const { keys, snapshot } = queueAnnouncementKeys(before?.snapshot, queued, entries)
    last.current = { sessionId, queued, snapshot }
    if (keys.size > 0 && enabled && active && !document.hidden) {
      announceText([...keys].map((key) => t(key)).join('. '))
    }
  }, [sessionId, queued, entries, enabled, active, t])
}
