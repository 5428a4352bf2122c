import { ListenerSet } from '../client/event-hub.ts'
import { pageLog } from '../diagnostics/page-log.ts'
import { holdUnsavedWork } from '../unsaved-work.ts'
import { emptyDraft, type ComposerDraft } from './composer-draft.ts'
import type { DraftsTable } from './drafts-database.ts'
import { createLatestWrite } from './latest-write.ts'
import { rebaseDraft } from './rebase-draft.ts'

export interface DraftRef {
  taskId: string
  /** Empty for the task's own draft. */
  draftId: string
}

/** How a stored draft stood with the back end. `content` is what the back end held at `rev`. */
export interface SyncMarker {
  rev: number | null
  pending: boolean
  content: string | undefined
}

interface PersistedDraft {
  key: string
  draft: ComposerDraft
  marker: SyncMarker | undefined
}

interface DraftIndex {
  taskId: string
  ids: readonly string[]
  isSynced: boolean
}

export interface DraftTables {
  drafts: DraftsTable<PersistedDraft>
  indexes: DraftsTable<DraftIndex>
}

export const keyOf = ({ taskId, draftId }: DraftRef): string => `${taskId}\0${draftId}`

export function refOf(key: string): DraftRef | undefined {
  const [taskId, draftId] = key.split('\0')
  return taskId && draftId !== undefined ? { taskId, draftId } : undefined
}

export function draftStoreWarn(operation: string, error: unknown): void {
  const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined }
  pageLog('draft-store', `${operation} failed: ${message}`, { stack, source: 'caught' }, 'warn')
}

/** The task drafts of this page, and their copies in the browser's database. */
export class LocalDrafts {
  readonly #tables: DraftTables
  readonly #drafts = new Map<string, ComposerDraft>()
  readonly #markers = new Map<string, SyncMarker | undefined>()
  readonly #indexes = new Map<string, DraftIndex>()
  readonly #saves = new Map<string, () => Promise<void>>()
  readonly #listeners = new ListenerSet<void>()
  /** Nothing is stored before this, or a draft typed early would take the place of the stored one. */
  readonly #loaded = Promise.withResolvers<void>()

  constructor(tables: DraftTables) {
    this.#tables = tables
  }

  readonly subscribe = this.#listeners.add
  read = (key: string): ComposerDraft | undefined => this.#drafts.get(key)
  indexIds = (taskId: string): readonly string[] => this.#indexes.get(taskId)?.ids ?? noIds
  isIndexSynced = (taskId: string): boolean => this.#indexes.get(taskId)?.isSynced ?? false

  /** Nothing takes the draft away. */
  write(key: string, draft: ComposerDraft | undefined): void {
    if (draft) this.#drafts.set(key, draft)
    else this.#drafts.delete(key)
    this.#saveDraft(key)
    this.#listeners.call()
  }

  mark(key: string, marker: SyncMarker | undefined): void {
    this.#markers.set(key, marker)
    this.#saveDraft(key)
  }

  setIndexIds(taskId: string, ids: readonly string[], isSynced = this.isIndexSynced(taskId)): void {
    if (ids.join() === this.indexIds(taskId).join() && isSynced === this.isIndexSynced(taskId)) return
    this.#indexes.set(taskId, { taskId, ids, isSynced })
    this.#save(taskId, () => this.#tables.indexes.put(taskId, this.#indexes.get(taskId)))
    this.#listeners.call()
  }

  /** Takes in what earlier pages stored, and tells `seed` of each draft. */
  async load(seed: (ref: DraftRef, marker: SyncMarker | undefined) => void): Promise<void> {
    try {
      const [drafts, indexes] = await Promise.all([this.#tables.drafts.getAll(), this.#tables.indexes.getAll()])
      for (const index of indexes) {
        this.#indexes.set(index.taskId, { ...index, ids: [...new Set([...index.ids, ...this.indexIds(index.taskId)])] })
      }
      for (const { key, draft, marker } of drafts) {
        const ref = refOf(key)
        if (!ref) continue
        const early = this.#drafts.get(key)
        this.#drafts.set(key, early ? rebaseDraft(emptyDraft, draft, early) : draft)
        this.#markers.set(key, marker)
        seed(ref, marker)
      }
      this.#listeners.call()
    } finally {
      this.#loaded.resolve()
    }
  }

  /** Completes once the next page would find what this one holds. */
  async save(): Promise<void> {
    await Promise.all([...this.#saves.values()].map((save) => save()))
  }

  #saveDraft(key: string): void {
    this.#save(key, () => {
      const [draft, marker] = [this.#drafts.get(key), this.#markers.get(key)]
      // A removal that the back end has not heard of is kept as an empty draft.
      if (!draft && !marker?.pending) return this.#tables.drafts.put(key, undefined)
      const { attachments, ...rest } = draft ?? emptyDraft
      // No upload outlives its page.
      const settled = attachments.map(({ status: _status, ...attachment }) => attachment)
      return this.#tables.drafts.put(key, { key, draft: { ...rest, attachments: settled }, marker })
    })
  }

  #save(name: string, put: () => Promise<void>): void {
    let release: (() => void) | undefined
    const write = async () => {
      await this.#loaded.promise
      let isAtRisk = false
      try {
        await put()
      } catch (err) {
        draftStoreWarn('persist', err)
        isAtRisk = this.#drafts.has(name) && this.#markers.get(name)?.pending !== false
      }
      const earlier = release
      release = isAtRisk ? holdUnsavedWork() : undefined
      earlier?.()
    }
    const save = this.#saves.get(name) ?? createLatestWrite(write)
    this.#saves.set(name, save)
    void save()
  }
}

const noIds: readonly string[] = []
