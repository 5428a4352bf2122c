/*
 * Keeps each task's row of extra draft tabs, and the settings that its next draft begins with, as
 * JSON in localStorage. Writes go through `store`, which tells the hooks of this window, while
 * other windows hear of them through the browser's storage event. Readers parse the stored text
 * anew and drop ids that are no use. Opening a tab seeds the draft if it is new, then stores the
 * layout, and last has the draft ensured.
 */
import { useCallback, useMemo, useSyncExternalStore } from 'react'
import { parseJson, recordOf } from '#common/json/read.ts'
import { ListenerSet } from '../client/event-hub.ts'
import { emptyDraft, fromStored, type ComposerDraft } from './composer-draft.ts'
import { draftStoreWarn, keyOf, type DraftRef } from './local-drafts.ts'
import { taskDrafts } from './task-drafts.ts'

export interface DraftTabLayout {
  /** The task's extra drafts, in the order of their tabs. */
  ids: string[]
  /**
   * One of `ids` when read from storage, or null if the stored one isn't listed.
   */
  activeId: string | null
}

const layoutKey = (taskId: string) => `orvane.draftTabs.${taskId}`
const lastSettingsKey = (taskId: string) => `orvane.lastDraftSettings.${taskId}`

/** The browser tells only the other windows of a write. */
const writes = new ListenerSet<string>()

function store(key: string, value: unknown): void {
  try {
    localStorage.setItem(key, JSON.stringify(value))
  } catch (err) {
    draftStoreWarn('store', err)
  }
  writes.call(key)
}

/**
 * Null stands for a task with no stored layout and gives no tabs; only leaving `raw` out makes
 * this read the storage.
 */
export function readStoredTabLayout(taskId: string, raw = localStorage.getItem(layoutKey(taskId))): DraftTabLayout {
  const stored = recordOf(parseJson(raw ?? ''))
  const listed: unknown[] = Array.isArray(stored?.ids) ? stored.ids : []
  const ids = [...new Set(listed)].filter((id): id is string => typeof id === 'string' && id !== '')
  return { ids, activeId: ids.find((id) => id === stored?.activeId) ?? null }
}

/** @uncalled */
export function useStoredTabLayout(taskId: string): DraftTabLayout {
  const key = layoutKey(taskId)
  const subscribe = useCallback(
    (listener: () => void) => {
      const listening = new AbortController()
      addEventListener('storage', (event) => event.key === key && listener(), { signal: listening.signal })
      // A page that the browser had put aside has missed those events.
      addEventListener('pageshow', listener, { signal: listening.signal })
      const stop = writes.add((written) => written === key && listener())
      return () => {
        listening.abort()
        stop()
      }
    },
    [key],
  )
  // The snapshot is the raw text, which compares equal while nothing was written. A layout parsed
  // here would be a new object on each call, and React would render again and again.
  const raw = useSyncExternalStore(subscribe, () => localStorage.getItem(key))
  return useMemo(() => readStoredTabLayout(taskId, raw), [taskId, raw])
}

/** The task's next draft begins with the choices of this one. */
export function rememberDraftSettings(taskId: string, draft: ComposerDraft): void {
  const { agent, strategy, workdirKey, branchTarget } = draft
  store(lastSettingsKey(taskId), { agent, strategy, workdirKey, branchTarget })
}

/** Whoever names a place wants the session there, and not where the last one was. */
export function beginDraft(ref: DraftRef, workdirKey: string | undefined, presetMode: string): void {
  const metadata = recordOf(parseJson(localStorage.getItem(lastSettingsKey(ref.taskId)) ?? ''))
  if (!metadata && workdirKey === undefined) return
  const last = fromStored({ text: '', attachments: [], metadata })
  const folder = workdirKey ?? last.workdirKey
  // Later spreads win, so a draft that exists already keeps its text and takes over the settings.
  // With the folder 'there' and the preset mode 'default', only the strategy and the folder are
  // set: the agent is held back by the mode, and the last branch by the named folder.
  taskDrafts.local.write(keyOf(ref), {
    ...(taskDrafts.local.read(keyOf(ref)) ?? emptyDraft),
    ...(last.strategy && { strategy: last.strategy }),
    ...(last.agent && presetMode !== 'default' && { agent: last.agent }),
    ...(folder !== undefined && { workdirKey: folder }),
    ...(last.branchTarget && workdirKey === undefined && { branchTarget: last.branchTarget }),
  })
}

export function openDraftTab(taskId: string, draftId: string, workdirKey: string | undefined, presetMode: string) {
  const ref = { taskId, draftId }
  const { ids } = readStoredTabLayout(taskId)
  const isNew = !ids.includes(draftId)
  // Comes before the layout is stored, so that whoever hears of the new tab finds its draft begun.
  if (isNew) beginDraft(ref, workdirKey, presetMode)
  store(layoutKey(taskId), { ids: isNew ? [...ids, draftId] : ids, activeId: draftId })
  void taskDrafts.ensure(ref)
}
