import { recordOf, type JsonRecord } from '#common/json/read.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import type { KeptGraphOptions } from '#ui/agents/graph/graph-settings.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'
import type { DashboardTabState } from './tab-state.ts'

const saveDelayMs = 600

/** The fields that an address can say. All others, such as those of a graph, an edit leaves as they are. */
const searchFields: readonly (keyof DashboardTabState)[] = [
  'view',
  'groupBy',
  'groupsTogether',
  'sort',
  'filters',
  'anyOf',
  'anyOfBase',
  'q',
  'searchIn',
  'todoScope',
  'todoRepos',
  'todoWindowDays',
]

export function layEdit(stored: JsonRecord, edit: DashboardTabState): JsonRecord {
  const kept = Object.entries(stored).filter(([field]) => !searchFields.some((name) => name === field))
  return { ...Object.fromEntries(kept), ...edit }
}

export interface TabEdits extends Pick<PageValue<ReadonlyMap<string, JsonRecord>>, 'read' | 'subscribe'> {
  edit: (tab: Pick<DashboardView, 'id' | 'state'>, edit: DashboardTabState) => void
  /** Changes some of the options with which the tab draws its graph. */
  editGraph: (tab: Pick<DashboardView, 'id' | 'state'>, options: KeptGraphOptions) => void
  /** Saves at once what waits. */
  flush: () => void
  /** Saves what could not be saved before. */
  retry: () => void
  /** Ends the edits that the back end has without an answer to their save, and those of tabs that are gone. */
  observe: (tabs: readonly Pick<DashboardView, 'id' | 'state'>[]) => void
}

/**
 * What the person has changed of tabs, until it is saved and the page's list of tabs has it, which is when `save` ends. A
 * failed save keeps it for `retry` or the next change.
 */
export function createTabEdits(save: (id: string, state: JsonRecord) => Promise<unknown>): TabEdits {
  const edits = createPageValue<ReadonlyMap<string, JsonRecord>>(new Map())
  const waiting = new Set<string>()
  const failed = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function keep(isKept: (id: string, state: JsonRecord) => boolean): void {
    const left = [...edits.read()].filter(([id, state]) => isKept(id, state))
    if (left.length < edits.read().size) edits.set(new Map(left))
  }
  function flush(): void {
    clearTimeout(timer)
    for (const id of waiting) {
      const state = edits.read().get(id)
      // What was changed again meanwhile is saved anew.
      const end = () => keep((other, current) => other !== id || current !== state)
      if (state) void save(id, state).then(end, () => failed.add(id))
    }
    waiting.clear()
  }
  function change({ id, state }: Pick<DashboardView, 'id' | 'state'>, lay: (known: JsonRecord) => JsonRecord): void {
    edits.set(new Map(edits.read()).set(id, lay(edits.read().get(id) ?? state)))
    waiting.add(id)
    clearTimeout(timer)
    timer = setTimeout(flush, saveDelayMs)
  }
  return {
    read: edits.read,
    subscribe: edits.subscribe,
    flush,
    retry() {
      for (const id of failed) waiting.add(id)
      failed.clear()
      flush()
    },
    edit: (tab, edit) => change(tab, (known) => layEdit(known, edit)),
    editGraph: (tab, options) =>
      change(tab, (known) => ({ ...known, graph: { ...recordOf(known.graph), ...options } })),
    observe(tabs) {
      const stored = new Map(tabs.map(({ id, state }) => [id, JSON.stringify(state)]))
      keep((id, state) => waiting.has(id) || (stored.has(id) && stored.get(id) !== JSON.stringify(state)))
    },
  }
}
