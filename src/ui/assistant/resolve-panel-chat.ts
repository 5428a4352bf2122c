import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'

/** What the panel shows for the chat that was chosen. */
export type PanelChatTarget =
  | { kind: 'none' | 'looking' | 'unknown' | 'gone' }
  | { kind: 'live'; chat: SessionRecord }
  | { kind: 'archived'; chat: ArchivedSession }

export interface PanelChatFacts {
  chatId: string | null
  live: SessionRecord | undefined
  isRosterLoaded: boolean
  archived: ArchivedSession | undefined
  archivedRead: 'pending' | 'settled' | 'failed'
  /** What came of asking both lists again for this chat. */
  lookup: 'pending' | 'answered' | 'failed'
  /** What was found last, while the lists are read anew. */
  held: ArchivedSession | undefined
  restoredChatId: string | null
}

/** A chat is gone only once both lists were read again without it. */
export function resolvePanelChat(facts: PanelChatFacts): PanelChatTarget {
  const { chatId, live, isRosterLoaded, archived, archivedRead, lookup, held, restoredChatId } = facts
  if (chatId === null) return { kind: 'none' }
  if (live) return { kind: 'live', chat: live }
  if (!isRosterLoaded) return { kind: 'looking' }
  if (archived) return { kind: 'archived', chat: archived }
  if (chatId === restoredChatId) {
    return held?.sessionId === chatId ? { kind: 'archived', chat: held } : { kind: 'looking' }
  }
  if (archivedRead === 'failed' || lookup === 'failed') return { kind: 'unknown' }
  return { kind: archivedRead === 'settled' && lookup === 'answered' ? 'gone' : 'looking' }
}
