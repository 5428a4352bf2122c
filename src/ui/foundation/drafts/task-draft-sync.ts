import type { TaskDraftRecord } from '#common/records/task-draft.ts'
import type { BackendClient } from '../client/backend-client.ts'
import { emptyDraft, fromStored, mergeStoredAttachments, toStored, type ComposerDraft } from './composer-draft.ts'
import { baseOf, createEntry, hasLocalWork, serialise, type TaskDraftEntry } from './draft-entry.ts'
import { createLatestWrite } from './latest-write.ts'
import { draftStoreWarn, keyOf, type DraftRef, type LocalDrafts } from './local-drafts.ts'
import { rebaseDraft } from './rebase-draft.ts'

export type DraftRequests = Pick<BackendClient['app'], 'listTaskDrafts' | 'putTaskDraft' | 'deleteTaskDraft'>

/** A pause in the typing. This browser has the text long before. */
const pauseMs = 300
const retryDelaysMs = [1000, 2000, 5000, 15_000, 30_000]
const conflictLimit = 5

const idsOf = ({ attachments }: ComposerDraft) => attachments.map(({ id }) => id)

/**
 * Keeps this page's task drafts and those of the back end equal. Every write names the revision that it began from; one
 * that is refused is rebased on what the back end holds, so nobody's text is overwritten.
 */
export class TaskDraftSync {
  readonly local: LocalDrafts
  readonly #entries = new Map<string, TaskDraftEntry>()
  /** For each task that this page follows, what reads its list. */
  readonly #lists = new Map<string, () => Promise<void>>()
  #app: DraftRequests | undefined
  #hydrated = false

  constructor(local: LocalDrafts) {
    this.local = local
  }

  async load(): Promise<void> {
    try {
      await this.local.load((ref, marker) => {
        const entry = this.#entryOf(ref)
        entry.known = marker !== undefined
        entry.rev = marker?.rev ?? null
        entry.serverContent = marker?.content
        entry.sentContent = marker?.sent
        entry.pendingUpload ||= marker?.pending ?? true
        if (entry.version > 0) this.#mark(entry)
        if (entry.pendingUpload) this.#follow(ref.taskId)
      })
    } catch (err) {
      draftStoreWarn('load', err)
    }
    this.#hydrated = true
    this.#resume()
  }

  /** Joins the drafts to a back end. When a connection is back, whatever gave up meanwhile is tried again. */
  connect(app: DraftRequests): void {
    this.#app = app
    this.#resume()
  }

  /** From now on the page follows the drafts of this one's task. Completes when it has tried to read them. */
  ensure(ref: DraftRef): Promise<void> {
    this.#entryOf(ref)
    this.#list(ref)
    return this.#follow(ref.taskId)()
  }

  update(ref: DraftRef, change: (draft: ComposerDraft) => ComposerDraft): void {
    const key = keyOf(ref)
    this.#list(ref)
    this.#changed(this.#entryOf(ref), 'put', change(this.local.read(key) ?? emptyDraft))
  }

  remove(ref: DraftRef): void {
    this.#unlist(ref)
    this.#changed(this.#entryOf(ref), 'delete', undefined)
  }

  /** The draft has become this session. Words and files that it didn't get go on as a draft; answers whether there are any. */
  keepUnsent(ref: DraftRef, sessionId: string): boolean {
    const base = baseOf(this.#entryOf(ref))
    const { text, attachments, startIds, startedText = base.text, startedFiles = idsOf(base) } = this.#read(ref)
    const isOfSession = startIds?.sessionId === sessionId
    const hasNewWords = text.trim() !== '' && !(isOfSession && text === startedText)
    const hasNewFiles = attachments.some(({ id }) => !(isOfSession && startedFiles.includes(id)))
    if (!hasNewWords && !hasNewFiles) return false
    // Otherwise another device goes on with it already.
    if (isOfSession) this.#partFromSession(ref)
    return true
  }

  /** Somebody wrote a draft of this task. */
  noticeChange(taskId: string): void {
    void this.#lists.get(taskId)?.()
  }

  entry = (ref: DraftRef): Readonly<TaskDraftEntry> | undefined => this.#entries.get(keyOf(ref))

  #entryOf(ref: DraftRef): TaskDraftEntry {
    const entry = this.#entries.get(keyOf(ref)) ?? createEntry({ taskId: ref.taskId, draftId: ref.draftId })
    this.#entries.set(keyOf(ref), entry)
    return entry
  }

  #follow(taskId: string): () => Promise<void> {
    const read = this.#lists.get(taskId) ?? createLatestWrite(() => this.#readList(taskId))
    this.#lists.set(taskId, read)
    return read
  }

  #read = (ref: DraftRef): ComposerDraft => this.local.read(keyOf(ref)) ?? emptyDraft

  /** Somebody has sent or closed the draft. Answers whether words or files stand here that nobody else has. */
  #outlivesDeletion(entry: TaskDraftEntry): boolean {
    const { text, attachments, startedText = '' } = this.#read(entry.ref)
    const base = baseOf(entry)
    const isKnownText = text.trim() === '' || text === startedText || text === base.text
    if (isKnownText && attachments.every(({ id }) => base.attachments.some((each) => each.id === id))) return false
    this.#partFromSession(entry.ref)
    return true
  }

  /** What stands in the draft needs a session of its own from now on. */
  #partFromSession(ref: DraftRef): void {
    this.update(ref, ({ startIds: _session, startedText: _text, startedFiles: _files, ...draft }) => draft)
  }

  #forget(entry: TaskDraftEntry): void {
    if (entry.ref.draftId) this.#drop(entry)
    else this.#adopt(entry, null)
  }

  #list({ taskId, draftId }: DraftRef): void {
    const ids = this.local.indexIds(taskId)
    if (draftId && !ids.includes(draftId)) this.local.setIndexIds(taskId, [...ids, draftId])
  }

  #unlist({ taskId, draftId }: DraftRef): void {
    const others = this.local.indexIds(taskId).filter((id) => id !== draftId)
    this.local.setIndexIds(taskId, others)
  }

  #resume(): void {
    for (const entry of this.#entries.values()) {
      entry.stalled = false
      entry.failures = 0
      if (entry.pendingUpload && !entry.inFlight) entry.wanted ??= 'put'
      this.#pumpAfter(entry, 0)
    }
    for (const read of this.#lists.values()) void read()
  }

  #changed(entry: TaskDraftEntry, operation: 'put' | 'delete', draft: ComposerDraft | undefined): void {
    entry.version++
    entry.pendingUpload = true
    entry.stalled = false
    entry.wanted = operation
    this.#follow(entry.ref.taskId)
    this.#mark(entry)
    this.local.write(keyOf(entry.ref), draft)
    if (entry.failures === 0) this.#pumpAfter(entry, operation === 'put' ? pauseMs : 0)
  }

  #mark({ ref, known, rev, pendingUpload: pending, serverContent: content, sentContent: sent }: TaskDraftEntry): void {
    this.local.mark(keyOf(ref), known || sent !== undefined ? { rev, pending, content, sent } : undefined)
  }

  #acknowledge(entry: TaskDraftEntry, version: number): void {
    entry.acked = version
    entry.conflicts = 0
    entry.pendingUpload = entry.version !== version
    this.#mark(entry)
  }

  #learn(entry: TaskDraftEntry, record: TaskDraftRecord | null): void {
    entry.known = true
    entry.rev = record?.rev ?? null
    entry.serverContent = record ? serialise(record) : undefined
    entry.sentContent = undefined
  }

  /** The back end's draft takes the place of the local one, but for files that are still on their way. */
  #adopt(entry: TaskDraftEntry, record: TaskDraftRecord | null): void {
    const key = keyOf(entry.ref)
    const stored = record ? fromStored(record) : emptyDraft
    const attachments = mergeStoredAttachments(stored.attachments, this.local.read(key)?.attachments ?? [])
    this.#learn(entry, record)
    this.#acknowledge(entry, entry.version)
    this.#list(entry.ref)
    this.local.write(key, record || attachments.length > 0 ? { ...stored, attachments } : undefined)
  }

  #drop({ ref, retry }: TaskDraftEntry): void {
    if (retry) clearTimeout(retry)
    this.#entries.delete(keyOf(ref))
    this.local.mark(keyOf(ref), undefined)
    this.#unlist(ref)
    this.local.write(keyOf(ref), undefined)
  }

  #pumpAfter(entry: TaskDraftEntry, delayMs: number): void {
    if (entry.retry) clearTimeout(entry.retry)
    entry.retry = delayMs === 0 ? null : setTimeout(() => this.#pumpAfter(entry, 0), delayMs)
    void this.#pump(entry)
  }

  async #pump(entry: TaskDraftEntry): Promise<void> {
    const [app, operation] = [this.#app, entry.wanted]
    if (!app || !this.#hydrated || !operation || entry.inFlight || entry.retry || entry.stalled) return
    entry.wanted = null
    entry.inFlight = true
    try {
      await this.#write(app, entry, entry.version)
      entry.failures = 0
    } catch (err) {
      draftStoreWarn(operation, err)
      entry.wanted ??= operation
      const delayMs = retryDelaysMs[entry.failures++]
      if (delayMs === undefined) Object.assign(entry, { failures: 0, stalled: true })
      else this.#pumpAfter(entry, delayMs)
    }
    entry.inFlight = false
    if (this.#entries.get(keyOf(entry.ref)) !== entry) return
    if (hasLocalWork(entry)) return this.#pump(entry)
    if (!entry.missedList) return
    entry.missedList = false
    this.noticeChange(entry.ref.taskId)
  }

  /** Makes the back end hold what the page holds; a draft that is empty or removed is deleted. */
  async #write(app: DraftRequests, entry: TaskDraftEntry, version: number): Promise<void> {
    const { taskId, draftId } = entry.ref
    const payload = toStored(this.local.read(keyOf(entry.ref)) ?? emptyDraft)
    const content = payload && serialise(payload)
    const isThere = payload ? content === entry.serverContent : entry.rev === null
    if (isThere && entry.sentContent === undefined) return this.#acknowledge(entry, version)

    if (payload) {
      entry.sentContent = content
      this.#mark(entry)
    }
    const answer = await (payload
      ? app.putTaskDraft(taskId, draftId, payload, entry.rev)
      : app.deleteTaskDraft(taskId, draftId, entry.rev))
    if (this.#entries.get(keyOf(entry.ref)) !== entry) return
    if (answer.status === 'task-gone') return this.#drop(entry)
    if (answer.status === 'stale') return this.#resolveRefusal(entry, answer.current)
    entry.known = true
    entry.rev = answer.status === 'saved' ? answer.rev : null
    entry.serverContent = content
    entry.sentContent = undefined
    this.#acknowledge(entry, version)
  }

  #resolveRefusal(entry: TaskDraftEntry, current: TaskDraftRecord | null): void {
    if (!current && entry.rev !== null && !this.#outlivesDeletion(entry)) return this.#forget(entry)
    if (current && serialise(current) === entry.sentContent) {
      // Nobody else wrote: only the answer was lost, perhaps with an earlier page.
      this.#learn(entry, current)
      this.#mark(entry)
      entry.wanted = 'put'
      return
    }
    const key = keyOf(entry.ref)
    const draft = this.local.read(key) ?? emptyDraft
    if (current && !toStored(draft)) return this.#adopt(entry, current)

    // Also before giving up: the next write names the new revision, and so must hold that revision's text.
    const rebased = current ? rebaseDraft(baseOf(entry), fromStored(current), draft) : draft
    this.#learn(entry, current)
    this.#mark(entry)
    if (++entry.conflicts <= conflictLimit) entry.wanted = 'put'
    // `pendingUpload` stays set, or the next list would replace text that was never sent.
    else Object.assign(entry, { conflicts: 0, wanted: null, acked: entry.version, stalled: true })
    this.local.write(key, rebased)
  }

  async #readList(taskId: string): Promise<void> {
    if (!this.#app || !this.#hydrated) return
    const revsBefore = new Map([...this.#entries.values()].map((entry) => [entry, entry.rev]))
    try {
      this.#mergeList(taskId, await this.#app.listTaskDrafts(taskId), revsBefore)
    } catch (err) {
      draftStoreWarn('list', err)
    }
  }

  #mergeList(taskId: string, list: TaskDraftRecord[], revsBefore: Map<TaskDraftEntry, number | null>): void {
    const listed = new Map(list.map((record) => [record.draftId, record]))
    const entryOf = (draftId: string) => this.#entryOf({ taskId, draftId })
    const live = [...this.#entries.values()].filter(({ ref }) => ref.taskId === taskId).map(({ ref }) => ref.draftId)
    for (const draftId of new Set([...listed.keys(), ...live, ...this.local.indexIds(taskId)])) {
      const entry = entryOf(draftId)
      if (hasLocalWork(entry)) entry.missedList = true
      // A write of ours was answered meanwhile, and the list may be older than that.
      else if (entry.rev !== (revsBefore.get(entry) ?? null)) this.noticeChange(taskId)
      else this.#mergeRecord(entry, listed.get(draftId))
    }
    // `#adopt` has appended the new tabs, and `#drop` has taken out those that are gone.
    this.local.setIndexIds(taskId, this.local.indexIds(taskId), true)
  }

  #mergeRecord(entry: TaskDraftEntry, record: TaskDraftRecord | undefined): void {
    const { taskId, draftId } = entry.ref
    if (!record && entry.rev !== null && !this.#outlivesDeletion(entry)) return this.#forget(entry)
    // Revisions only rise, but for a backup that was restored: what was written since is here alone.
    if (record && entry.rev !== null && record.rev < entry.rev) {
      this.#learn(entry, record)
      entry.pendingUpload = true
      this.#mark(entry)
    }
    if (entry.pendingUpload || (!record && draftId && !this.local.isIndexSynced(taskId))) {
      if (!record) this.#learn(entry, null)
      entry.wanted = 'put'
      void this.#pump(entry)
    } else if (record && record.rev !== entry.rev) this.#adopt(entry, record)
  }
}
