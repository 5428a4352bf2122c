import { layChanges } from '#common/json/changes.ts'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'

const saveDelayMs = 600

type Tab = Pick<DashboardView, 'id' | 'state'>

/** What is to be laid over the state that the back end has of each tab. */
export interface TabEdits extends Pick<PageValue<ReadonlyMap<string, JsonRecord>>, 'read' | 'subscribe'> {
  /** `changes` has only what the person has changed, and null for a field that goes. */
  edit: (tab: Pick<Tab, 'id'>, changes: JsonRecord) => void
  /** Saves what waits: at once, or when the save before it has ended. */
  flush: () => void
  /** Saves what waits before the page ends. */
  flushLast: () => void
  /** Saves what could not be saved before, also where the answer to a save was lost. */
  retry: () => void
  /** Ends the edits that the back end has without an answer to their save, and those of tabs that are gone. */
  observe: (tabs: readonly Tab[]) => void
}

/**
 * What the person has changed of tabs, until it is saved and the page's list of tabs has it, which is when `save` ends. Each
 * change is sent once, as other windows may change the same tab meanwhile. A failed save keeps it for `retry`
 * or the next change.
 */
export function createTabEdits(save: (id: string, changes: JsonRecord) => Promise<unknown>): TabEdits {
  const edits = createPageValue<ReadonlyMap<string, JsonRecord>>(new Map())
  /** The fields of each tab that are still to be sent. */
  const waiting = new Map<string, Set<string>>()
  const failed = new Map<string, Set<string>>()
  /**
   * The save of each tab that is on its way. A second one could overtake it, and then the first would be what is kept; and a
   * list that was read between them would bring back what the person had before.
   */
  const saving = new Map<string, JsonRecord>()
  /** Tabs whose next save waits for the one before it. */
  const due = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined

  const note = (fields: Map<string, Set<string>>, id: string, names: Iterable<string>) => {
    const known = fields.getOrInsertComputed(id, () => new Set())
    for (const name of names) known.add(name)
  }
  function keep(isKept: (id: string, field: string, value: unknown) => boolean): void {
    const left = [...edits.read()].map(([id, changes]) => {
      const kept = Object.entries(changes).filter(([field, value]) => isKept(id, field, value))
      return [id, kept.length < Object.keys(changes).length ? Object.fromEntries(kept) : changes] as const
    })
    if (left.some(([id, changes]) => edits.read().get(id) !== changes)) {
      edits.set(new Map(left.filter(([, changes]) => Object.keys(changes).length > 0)))
    }
  }
  function end(id: string, sent: JsonRecord): void {
    if (saving.get(id) !== sent) return
    saving.delete(id)
    if (due.delete(id)) send(id)
  }
  function send(id: string): void {
    const fields = waiting.get(id)
    if (!fields) return
    if (saving.has(id)) return void due.add(id)
    waiting.delete(id)
    const changes = Object.entries(edits.read().get(id) ?? {}).filter(([field]) => fields.has(field))
    if (changes.length === 0) return
    const sent = Object.fromEntries(changes)
    // What was changed again meanwhile is saved anew.
    const isSent = (field: string) =>
      field in sent && edits.read().get(id)?.[field] === sent[field] && !waiting.get(id)?.has(field)
    saving.set(id, sent)
    void save(id, sent)
      .then(
        () => keep((other, field) => other !== id || !isSent(field)),
        () => note(failed, id, Object.keys(sent).filter(isSent)),
      )
      .then(() => end(id, sent))
  }
  function flush(): void {
    clearTimeout(timer)
    for (const id of waiting.keys()) send(id)
  }
  function flushLast(): void {
    saving.clear()
    due.clear()
    flush()
  }
  return {
    read: edits.read,
    subscribe: edits.subscribe,
    flush,
    flushLast,
    retry() {
      for (const [id, fields] of failed) note(waiting, id, fields)
      failed.clear()
      flushLast()
    },
    edit({ id }, changes) {
      const known = edits.read().get(id) ?? {}
      const joined = Object.entries(changes).map(([field, value]) => {
        const before = known[field]
        return [field, isRecord(before) && isRecord(value) ? { ...before, ...value } : value]
      })
      if (joined.length === 0) return
      edits.set(new Map(edits.read()).set(id, { ...known, ...Object.fromEntries(joined) }))
      note(waiting, id, [...Object.keys(changes), ...(failed.get(id) ?? [])])
      failed.delete(id)
      clearTimeout(timer)
      timer = setTimeout(flush, saveDelayMs)
    },
    observe(tabs) {
      const stored = new Map(tabs.map(({ id, state }) => [id, state]))
      keep((id, field, value) => {
        const state = stored.get(id)
        if (waiting.get(id)?.has(field)) return true
        return state !== undefined && JSON.stringify(layChanges(state, { [field]: value })) !== JSON.stringify(state)
      })
    },
  }
}
