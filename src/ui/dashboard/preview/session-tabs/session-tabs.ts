/*
 * Keeps the tabs that a person has opened beside the sessions of each task, as a plain value that
 * a reducer changes and two readers rebuild from storage. Each task with tabs has one entry; one
 * without them has none, and null stands for no entries at all. An action that changes nothing
 * returns the very same value, so callers can compare by identity. Both ways in keep ids unique
 * within a task, at most 20 tabs, and an active id that names one of them.
 */
import { isRecord, recordOf, textOf } from '#common/json/read.ts'

const sessionPreviewKinds = ['live', 'archived', 'discovered'] as const

/** A session of a task that stands in a tab beside the one that the task shows first. */
export interface SessionPreviewTab {
  /** The key of what it shows, as the tabs of the task's own page have it. */
  id: string
  kind: (typeof sessionPreviewKinds)[number]
  title: string
}

export interface SessionPreviewEntry {
  taskId: string
  /** The oldest first. */
  tabs: readonly SessionPreviewTab[]
  /**
   * Absent while the task shows its own session.
   */
  activeId?: string
}

export type SessionTabSubject = Pick<SessionPreviewTab, 'kind' | 'title'>

export type SessionPreviewAction = { taskId: string } & (
  | { type: 'open' | 'resolve'; id: string; target: SessionTabSubject }
  | { type: 'close'; id: string }
  | { type: 'activate'; id: string | undefined }
)

/** Null while no task has tabs. */
export type SessionPreviews = readonly SessionPreviewEntry[] | null

const mostTabs = 20

export function reduceSessionPreviewTabs(entries: SessionPreviews, action: SessionPreviewAction): SessionPreviews {
  const { taskId, type, id } = action
  const entry = entries?.find((each) => each.taskId === taskId)
  // Puts the changed entry where the old one stood, or at the end for a task that had none. The
  // other entries stay the same objects.
  const replace = (next: SessionPreviewEntry): SessionPreviews =>
    entry ? entries!.map((each) => (each === entry ? next : each)) : [...(entries ?? []), next]
  const isOpen = entry?.tabs.some((tab) => tab.id === id) ?? false
  switch (type) {
    case 'open': {
      // A tab that is open already keeps its place, kind and title, and is only shown.
      if (entry && isOpen) return entry.activeId === id ? entries : replace({ ...entry, activeId: id })
      const { kind, title } = action.target
      // The new tab comes last, so the cut from the front can never hit it: with 20 tabs open, the
      // first one goes.
      return replace({ taskId, tabs: [...(entry?.tabs ?? []), { id, kind, title }].slice(-mostTabs), activeId: id })
    }
    case 'close': {
      if (!entry || !isOpen) return entries
      const tabs = entry.tabs.filter((tab) => tab.id !== id)
      // If the closed tab was the active one, entryOf drops its id, and the task is back at its
      // own session.
      if (tabs.length > 0) return replace(entryOf(taskId, tabs, entry.activeId))
      const others = entries!.filter((each) => each !== entry)
      return others.length > 0 ? others : null
    }
    case 'activate': {
      // An id without a tab becomes undefined, so asking for an unknown tab shows the own session.
      const next = isOpen ? id : undefined
      return !entry || entry.activeId === next ? entries : replace(entryOf(taskId, entry.tabs, next))
    }
    case 'resolve':
      return entries
  }
}

/**
 * Leaves the activeId key out altogether when it names none of the tabs.
 */
const entryOf = (
  taskId: string,
  tabs: readonly SessionPreviewTab[],
  activeId: string | undefined,
): SessionPreviewEntry => ({
  taskId,
  tabs,
  ...(activeId !== undefined && tabs.some(({ id }) => id === activeId) && { activeId }),
})

/**
 * Returns a list of one or none, so that flatMap drops what can't be read. A missing title is no
 * reason to drop a tab and becomes empty.
 */
function readTab(stored: unknown): SessionPreviewTab[] {
  const { id, kind, title } = recordOf(stored) ?? {}
  const [tabId, known] = [textOf(id), sessionPreviewKinds.find((each) => each === kind)]
  return tabId && known ? [{ id: tabId, kind: known, title: textOf(title) ?? '' }] : []
}

/** What is damaged is left out, tab by tab. */
export function readTaskPlaceTabs(stored: unknown): SessionPreviewEntry | undefined {
  if (!isRecord(stored) || !Array.isArray(stored.tabs)) return undefined
  const taskId = textOf(stored.taskId)
  const read = stored.tabs.flatMap(readTab)
  // Duplicates go first, the earliest staying, and only then is the list cut. The other way round,
  // repeated ids would take up places and push out good tabs.
  const tabs = read.filter(({ id }, index) => read.findIndex((tab) => tab.id === id) === index).slice(-mostTabs)
  return taskId && tabs.length > 0 ? entryOf(taskId, tabs, textOf(stored.activeId)) : undefined
}

export function readSessionPreviews(stored: unknown): SessionPreviews {
  const byTask = new Map<string, SessionPreviewEntry>()
  for (const each of Array.isArray(stored) ? stored : []) {
    const entry = readTaskPlaceTabs(each)
    // The first sound entry of a task wins; a damaged one before it does not block it.
    if (entry && !byTask.has(entry.taskId)) byTask.set(entry.taskId, entry)
  }
  return byTask.size > 0 ? [...byTask.values()] : null
}
