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

/** How a stored draft stood with the back end. `content` is what the back end held at `rev`, unless it got `sent` since. */
export interface SyncMarker {
  rev: number | null
  pending: boolean
  content: string | undefined
  sent?: string | undefined
}

interface PersistedDraft {
  key: string
  draft: ComposerDraft
  marker: SyncMarker | undefined
  /** Another one with each write, which tells a window whether the entry is still as it knows it. */
  stamp?: number
}

/** Words that only this browser has. */
const isUnsent = ({ draft, marker }: Partial<Pick<PersistedDraft, 'draft' | 'marker'>>): boolean =>
  marker ? marker.pending : draft !== undefined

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
  readonly #stamps = new Map<string, number | undefined>()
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
      for (const { key, draft, marker, stamp } of drafts) {
        const ref = refOf(key)
        if (!ref) continue
        const early = this.#drafts.get(key)
        this.#drafts.set(key, early ? rebaseDraft(emptyDraft, draft, early) : draft)
        this.#markers.set(key, marker)
        this.#stamps.set(key, stamp)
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
    this.#save(key, async () => {
      const [draft, marker] = [this.#drafts.get(key), this.#markers.get(key)]
      const stamp = Math.random()
      const next = toPersisted({ key, draft, marker, stamp })
      if (isUnsent({ draft, marker })) await this.#tables.drafts.put(key, next)
      else {
        const known = this.#stamps.get(key)
        // The back end has ours. What another window has stored since may be nowhere else, and its page may be gone.
        const isTheirs = (stored: PersistedDraft) => isUnsent(stored) && stored.stamp !== known
        await this.#tables.drafts.change(key, (stored) => (stored && isTheirs(stored) ? stored : next))
      }
      this.#stamps.set(key, stamp)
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

function toPersisted({ draft, ...entry }: Omit<PersistedDraft, 'draft'> & { draft: ComposerDraft | undefined }) {
  // A removal that the back end has not heard of is kept as an empty draft.
  if (!draft && !entry.marker?.pending) return undefined
  const { attachments, ...rest } = draft ?? emptyDraft
  // No upload outlives its page.
  return { ...entry, draft: { ...rest, attachments: attachments.map(({ status: _status, ...file }) => file) } }
}

const noIds: readonly string[] = []
