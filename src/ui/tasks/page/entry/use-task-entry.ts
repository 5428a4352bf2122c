import { useEffect, useEffectEvent, useRef } from 'react'
import { useOnReturn } from '#ui/foundation/kept-view.ts'
import type { TaskPageSearch } from '#ui/foundation/routes/page-searches.ts'
import { requestWaiting } from '#ui/foundation/routes/pane-requests.ts'
import { presenceOf } from '../data/presence.ts'
import { requestNoteComment, requestNoteSection } from '#ui/work/notes/note-reveal.ts'
import type { TaskContents } from '../data/task-contents.ts'
import type { LayoutStore } from '../layout/page-layout.ts'
import { rememberedTaskSession } from '../layout/remembered-session.ts'
import type { TaskTabs } from '../layout/task-tabs.ts'
import { parsePreviewId, previewIdOf } from '#ui/work/tasks/preview-ids.ts'
import { selectionOfItem, type RailSection } from '../rail/rail-sections.ts'
import { parseSelectionKey, selectionKey } from '#ui/work/tasks/selection.ts'
import { entrySessionRow, pickWorktree, restoreVerdict, type WantedWorktree } from './choose-entry.ts'

/** How far the page has come with showing something by itself. Each layout begins anew. */
interface TaskPageEntryState {
  /** The choice is made: from now on the tabs are the person's. */
  didInitChat: boolean
  hadRestored: boolean
  /** The worktree's tab that was opened by itself. */
  autoWorktreeKey: string | null
  /** The place of the session that was opened by itself, until it is among the task's resources. */
  awaitedWorktree: WantedWorktree | null
  /** The session that was opened by itself. One whose agent does not come up is gone again. */
  autoSessionId: string | null
}

interface EntryOptions {
  taskId: string
  search: TaskPageSearch
  store: LayoutStore
  tabs: TaskTabs
  tabsEnabled: boolean
  contents: TaskContents
  sections: readonly RailSection[]
  /** False while the task is being launched, and for one that is archived. */
  mayShowDraft: boolean
  /** All that the address names is open. From now on the address names the task alone. */
  onAddressShown: () => void
}

function hasStoredTabs(store: LayoutStore, tabsEnabled: boolean): boolean {
  const { slots, hidden, panes } = store.read()
  if (tabsEnabled)
    return panes.cleared === true || panes.groups.some(({ pinned, tabs }) => pinned.length + tabs.length > 0)
  return hidden.length > 0 || Object.values(slots).some(({ tabs }) => tabs.length > 0)
}

/** Shows what the address names, else what the person has left open, else what they most likely came for. */
export function useTaskEntry(options: EntryOptions): { claimEntry: () => void } {
  const { store, tabsEnabled, search, contents, sections, mayShowDraft, onAddressShown } = options
  const state = useRef<{ tabsEnabled: boolean } & TaskPageEntryState>(undefined)
  const entryOf = (): TaskPageEntryState => {
    if (state.current?.tabsEnabled !== tabsEnabled) {
      const hadRestored = hasStoredTabs(store, tabsEnabled)
      state.current = {
        tabsEnabled,
        didInitChat: false,
        hadRestored,
        autoWorktreeKey: null,
        awaitedWorktree: null,
        autoSessionId: null,
      }
    }
    return state.current
  }
  const claimEntry = () => void (entryOf().didInitChat = true)

  const showSession = useEffectEvent(() => showAddressedSession({ ...options, claimEntry }))
  const showOthers = useEffectEvent(() => showAddressedPlaces({ ...options, claimEntry }))
  const { session, request, approval, draft, terminal, note, section, comment } = search
  const { sessions, archivedSessions, terminals, resources } = contents
  const isListed =
    sessions?.some(({ id }) => id === session) || archivedSessions?.some(({ sessionId }) => sessionId === session)
  const isAddressKnown =
    sessions !== undefined && (session === undefined || archivedSessions !== undefined || isListed === true)
  // A notification can be quicker than the list that has its session.
  useEffect(() => {
    if (isListed) showSession()
  }, [isListed, session, request, approval])
  useEffect(() => {
    if (isAddressKnown) showOthers()
  }, [isAddressKnown, session, draft, terminal, note, section, comment])
  const leaveAddress = useEffectEvent(onAddressShown)
  const isAddressShown = isAddressKnown && (session === undefined ? Object.keys(search).length > 0 : isListed === true)
  useEffect(() => {
    if (isAddressShown) leaveAddress()
  }, [isAddressShown])

  const enter = useEffectEvent(() => chooseEntry(options, entryOf(), claimEntry))
  const showAwaited = useEffectEvent(() => showAwaitedWorktree(options, entryOf()))
  useEffect(() => {
    const entry = entryOf()
    if (entry.autoSessionId !== null && isSessionGone(entry.autoSessionId, contents)) {
      Object.assign(entry, { didInitChat: false, hadRestored: false, autoSessionId: null })
    }
    // Before that, another session would be there first.
    if (isAddressKnown && !entry.didInitChat) enter()
    else if (entry.awaitedWorktree) showAwaited()
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the choice is made again when what it is made from changes
  }, [tabsEnabled, session, isAddressKnown, sessions, terminals, resources, sections, mayShowDraft])
  // Each visit begins anew.
  useOnReturn(() => {
    state.current = undefined
    if (isAddressKnown) enter()
  })
  return { claimEntry }
}

type AddressOptions = EntryOptions & { claimEntry: () => void }

function showAddressedSession({ taskId, search, tabs, contents, claimEntry }: AddressOptions): void {
  const { session: sessionId, request: requestId, approval: approvalId } = search
  if (sessionId && contents.sessions?.some(({ id }) => id === sessionId)) {
    claimEntry()
    rememberedTaskSession.set(taskId, sessionId)
    tabs.open({ kind: 'session', sessionId }, 'permanent')
    requestWaiting({ sessionId, ...(requestId && { requestId }), ...(approvalId && { approvalId }) }, 'stay')
  } else if (sessionId && contents.archivedSessions?.some((archived) => archived.sessionId === sessionId)) {
    claimEntry()
    const previewId = previewIdOf({ kind: 'archived', sessionId })
    tabs.open({ kind: 'session-preview', previewId }, 'permanent', { focus: true })
  }
}

function showAddressedPlaces({ taskId, search, tabs, tabsEnabled, claimEntry }: AddressOptions): void {
  const { session: sessionId, draft, terminal: terminalId, note: noteId, section, comment } = search
  const target = parsePreviewId(draft ?? '')
  if (!sessionId && draft && target?.kind === 'draft' && target.taskId === taskId) {
    claimEntry()
    tabs.open({ kind: 'session-preview', previewId: draft }, 'permanent', { focus: true })
  }
  // Among free tabs, a conversation that opens by itself would cover it.
  if (tabsEnabled && (terminalId || noteId)) claimEntry()
  if (terminalId) tabs.open({ kind: 'terminal', terminalId }, 'permanent', { focus: !sessionId })
  if (noteId) {
    tabs.open({ kind: 'resource', resourceId: noteId }, 'permanent', { focus: !sessionId })
    if (section) requestNoteSection(noteId, section)
    if (comment) requestNoteComment(noteId, comment)
  }
}

function chooseEntry(options: EntryOptions, entry: TaskPageEntryState, claimEntry: () => void): void {
  const { taskId, search, store, tabs, tabsEnabled, contents, sections, mayShowDraft } = options
  const { sessions, resources, terminals } = contents
  const isReady = sessions !== undefined && resources !== undefined && terminals !== undefined
  const verdict = restoreVerdict({ isReady, hadRestored: entry.hadRestored, sessionCount: sessions?.length ?? 0 })
  if (verdict === 'wait' || !isReady) return
  const { slots, hidden } = store.read()
  const isChatHidden = !tabsEnabled && hidden.includes('chat')
  // Whoever is quicker than the lists has opened something already, and may be writing there.
  const openedKey = tabsEnabled ? tabs.activeKey() : slots.chat.activeKey
  if (verdict !== 'honor' && openedKey !== null && presenceOf(openedKey, contents) === 'there') return claimEntry()

  function openWorktree(wanted?: WantedWorktree) {
    const worktree = pickWorktree(resources!, wanted)
    const selection = worktree && ({ kind: 'resource', resourceId: worktree.id } as const)
    if (!selection || selectionKey(selection) === entry.autoWorktreeKey) return
    entry.autoWorktreeKey = selectionKey(selection)
    tabs.open(selection, 'preview')
  }

  if (verdict === 'auto-open' && mayShowDraft && !isChatHidden) {
    claimEntry()
    const previewId = search.draft ?? previewIdOf({ kind: 'draft', taskId })
    tabs.open({ kind: 'session-preview', previewId }, 'permanent', { focus: true })
    return
  }
  if (verdict === 'honor') {
    const { activeKey } = slots.chat
    if (!tabsEnabled && activeKey !== null && presenceOf(activeKey, contents) === 'there') return
    claimEntry()
    const isPreview = parseSelectionKey(activeKey ?? '')?.kind === 'session-preview'
    if (tabsEnabled || isPreview || isChatHidden) return
    const row = entrySessionRow(sectionRows(sections), search.session ?? rememberedTaskSession.get(taskId))
    if (!row?.item || !('session' in row.item)) return
    // The person works in what is opened last.
    if (slots.worktree.tabs.length === 0 && !hidden.includes('worktree')) openWorktree(placeOf(row.item.session))
    if (row.item.session.id !== search.session) tabs.open(selectionOfItem(row.item), 'preview')
    return
  }

  entry.hadRestored = false
  const rows = sectionRows(sections)
  const row = entrySessionRow(rows, rememberedTaskSession.get(taskId)) ?? rows.find(({ kind }) => kind === 'terminal')
  if (!row?.item) {
    // Among free tabs it would count as what the person has left open, and the first session would stay in the rail.
    if (entry.autoWorktreeKey === null && !tabsEnabled) openWorktree()
    return
  }
  claimEntry()
  const place = 'session' in row.item ? row.item.session : 'terminal' in row.item ? row.item.terminal : undefined
  if (place) openWorktree(placeOf(place))
  if (place && entry.autoWorktreeKey === null) entry.awaitedWorktree = placeOf(place)
  if (row.kind === 'terminal') return
  if ('session' in row.item) entry.autoSessionId = row.item.session.id
  tabs.open(selectionOfItem(row.item), 'preview')
}

/** The agent of a task that was just launched is there before its worktree is listed. The person works on in the conversation. */
function showAwaitedWorktree({ store, tabs, tabsEnabled, contents }: EntryOptions, entry: TaskPageEntryState): void {
  const { slots, hidden, focused } = store.read()
  const wanted = entry.awaitedWorktree
  if (!wanted || tabsEnabled || slots.worktree.tabs.length > 0 || hidden.includes('worktree')) {
    entry.awaitedWorktree = null
    return
  }
  const worktree = pickWorktree(contents.resources ?? [], wanted)
  if (!worktree || worktree.worktreeId !== wanted.worktreeId) return
  entry.awaitedWorktree = null
  tabs.open({ kind: 'resource', resourceId: worktree.id }, 'preview')
  store.update((layout) => ({ ...layout, focused }))
}

const isSessionGone = (id: string, { sessions, archivedSessions }: TaskContents) =>
  sessions !== undefined &&
  archivedSessions !== undefined &&
  !sessions.some((session) => session.id === id) &&
  !archivedSessions.some(({ sessionId }) => sessionId === id)

const sectionRows = (sections: readonly RailSection[]) => sections.flatMap(({ rows }) => rows)
const placeOf = ({ worktreeId, worktreePath }: { worktreeId: string; worktreePath: string }): WantedWorktree => ({
  worktreeId,
  path: worktreePath,
})
