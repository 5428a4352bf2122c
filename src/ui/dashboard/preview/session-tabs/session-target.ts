/*
 * Translates between tab ids and the sessions they stand for, and decides from the state of
 * several reads whether a tab's session is found, still pending or missing. Ids are built as
 * selection keys and parsed back the same way, so builder and parser have to change together.
 * Missing is said only when the reads that could find the session are complete, since a tab would
 * otherwise tell the person that its session is gone while the lists are loading.
 */
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { ListedExternal } from '#ui/tasks/dialogs/external/external-conversations.ts'
import { conversationKeyOf } from '#ui/tasks/dialogs/external/external-target.ts'
import { parsePreviewId, previewIdOf } from '#ui/work/tasks/preview-ids.ts'
import { parseSelectionKey, selectionKey } from '#ui/work/tasks/selection.ts'

/** What is known of a tab before its session was found. */
export interface SessionTabName {
  id: string
  title: string
}

/** What a session's tab shows. */
export type SessionPreviewTarget = { title: string } & (
  | { kind: 'live'; session: SessionRecord }
  | { kind: 'archived'; session: ArchivedSession }
  /** A conversation that the agent's own program has stored. */
  | { kind: 'discovered'; conversation: ListedExternal }
)

/** `missing`: it is known that there is no such session. */
export type SessionPreviewResolution = { status: 'found'; target: SessionPreviewTarget } | 'pending' | 'missing'

export const liveTabId = (sessionId: string): string => selectionKey({ kind: 'session', sessionId })

export const archivedTabId = (sessionId: string): string =>
  selectionKey({ kind: 'session-preview', previewId: previewIdOf({ kind: 'archived', sessionId }) })

/** Nothing for a conversation that its program has not named. */
export function discoveredTabId({ target }: ListedExternal): string | undefined {
  const conversationKey = conversationKeyOf(target)
  if (conversationKey === undefined) return undefined
  return selectionKey({ kind: 'session-preview', previewId: previewIdOf({ kind: 'external', conversationKey }) })
}

/**
 * A discovered tab carries no session id, because its conversation is found by comparing whole tab
 * ids.
 */
type TabSubject = { kind: 'live' | 'archived'; sessionId: string } | { kind: 'discovered' }

/** Nothing for an id that names no session: stored tabs may come from another version. */
export function subjectOf(tabId: string): TabSubject | undefined {
  // The kind of the selection tells a live session from a preview, and the preview id inside tells
  // archived from external. Previews of other kinds, such as a draft, name no session and give
  // undefined.
  const selection = parseSelectionKey(tabId)
  if (selection?.kind === 'session') return { kind: 'live', sessionId: selection.sessionId }
  const preview = selection?.kind === 'session-preview' ? parsePreviewId(selection.previewId) : undefined
  if (preview?.kind === 'archived') return preview
  return preview?.kind === 'external' ? { kind: 'discovered' } : undefined
}

interface SessionPreviewReads {
  /**
   * A success without data means that the answer is in and there is no such session.
   */
  live: { data: SessionRecord | undefined; isSuccess: boolean }
  archived: { sessions: readonly ArchivedSession[]; settled: boolean; fetching: boolean }
  discovered: { items: readonly ListedExternal[]; pastSettled: boolean; isFetching: boolean }
  /** Whether the person wants conversations of other programs to be found. */
  detectionKnown: boolean
  hostsReady: boolean
}

export function resolveSessionPreviewTarget(
  tab: SessionTabName | undefined,
  { live, archived, discovered, detectionKnown, hostsReady }: SessionPreviewReads,
): SessionPreviewResolution {
  // Without a tab there is nothing that could be missing.
  if (!tab) return 'pending'
  const subject = subjectOf(tab.id)
  const found = (target: SessionPreviewTarget) => ({ status: 'found', target }) as const
  switch (subject?.kind) {
    case undefined:
      return 'missing'
    case 'live':
      // Data counts as found even while isSuccess is false. The title stays the tab's own, unlike
      // in the other two cases, which take it from what was found.
      if (live.data) return found({ kind: 'live', title: tab.title, session: live.data })
      return live.isSuccess ? 'missing' : 'pending'
    case 'archived': {
      const session = archived.sessions.find(({ sessionId }) => sessionId === subject.sessionId)
      if (session) return found(targetOfArchived(session))
      // A settled list that is being fetched again may be out of date: a session archived a moment
      // ago can still turn up in it. So the answer waits for the fetch.
      return archived.settled && !archived.fetching ? 'missing' : 'pending'
    }
    case 'discovered': {
      // Builds the tab id of each item anew and compares. A conversation without a key gives
      // undefined and matches no tab.
      const conversation = discovered.items.find((item) => discoveredTabId(item) === tab.id)
      if (conversation) return found(targetOfDiscovered(conversation))
      // All four have to hold: the setting is known, the places to search are known, the search
      // for past conversations has settled, and none is running. With just one open, the list may
      // be empty only because nobody has looked yet.
      const isKnown = detectionKnown && hostsReady && discovered.pastSettled && !discovered.isFetching
      return isKnown ? 'missing' : 'pending'
    }
  }
}

export const targetOfArchived = (session: ArchivedSession): SessionPreviewTarget => ({
  kind: 'archived',
  title: session.label,
  session,
})

/**
 * An unnamed conversation gets an empty title, for which the tab strip puts its own text.
 */
export const targetOfDiscovered = (conversation: ListedExternal): SessionPreviewTarget => ({
  kind: 'discovered',
  title: conversation.title ?? '',
  conversation,
})
