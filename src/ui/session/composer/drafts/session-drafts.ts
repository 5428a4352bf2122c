import { logFailure, pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { holdUnsavedWork } from '#ui/foundation/unsaved-work.ts'
import type { ComposerAttachment } from '../attachments/composer-attachment.ts'
import { createDraftsTable, type DraftsTable } from '#ui/foundation/drafts/drafts-database.ts'
import { createLatestWrite } from '#ui/foundation/drafts/latest-write.ts'
import { findWrittenBehind, mergeEdits, mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'

export interface DraftContent {
  readonly text: string
  readonly attachments: readonly ComposerAttachment[]
}

/** `elsewhere`: the change came from another window, or from the store. */
export type DraftChange = 'here' | 'elsewhere'

/** The draft of one composer. Its text outlives the page. */
export interface PromptDraft {
  read(): DraftContent
  /** Subscribes to all changes, also to this page's own. */
  subscribe(listener: (change: DraftChange) => void): () => void
  /** The text that is stored, without a text that is only `shown`. */
  storedText(): string
  /**
   * The text from before another window removed words that were typed here; empty when none did. It is stored, so that
   * the next page can offer it too.
   */
  lostText(): string
  /**
   * Sets the text. With `shown`, as while browsing earlier prompts, the stored text stays until the person edits the
   * shown one.
   */
  setText(text: string, options?: { shown?: boolean }): void
  setAttachments(attachments: readonly ComposerAttachment[]): void
  write(content: DraftContent): void
  clear(): void
  /** Takes over the back end's text, which has everything that was typed here. */
  receiveText(text: string): void
  /** Resolves when the stored draft was read. */
  readonly loaded: Promise<void>
  /** Resolves when the draft is stored in this browser. */
  save(): Promise<void>
  /** The number of the draft's state. It is negative while the back end lacks the last changes. */
  revision(): number
  /** Call it when the last changes are being written to the back end; answers their revision. */
  beginPendingWrite(): number
  /** The back end has this revision. Ignored when the draft was changed since. */
  markWritten(revision: number): void
  /**
   * Call it when the text is being sent to the back end; answers the text that the back end last had, as far as this
   * page knows.
   */
  beginSending(text: string): string
  /**
   * The back end has this text now. Changes that another window made to it are merged into this draft; answers the
   * merged text.
   */
  rebase(text: string): string
}

/** The drafts of this page, by session id. Forms that have no session use a name of their own as the key. */
export interface SessionDraftStore {
  draftOf(sessionId: string): PromptDraft
}

export interface DraftStorage {
  texts: DraftsTable<StoredText>
  attachments: DraftsTable<readonly ComposerAttachment[]>
  /** The channel to the browser's other windows. */
  channel: Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>
}

interface StoredText {
  text: string
  /** The back end doesn't have this text yet. */
  isPending: boolean
  /** The back end's text on which this one is based. */
  base?: string
  /** Texts that were sent without an answer, so that the back end may have one of them instead of `base`. */
  known?: readonly string[]
  lost?: string
}

/** A change that is sent to the other windows. `before` is the text that was changed. */
type DraftNews = { key: string; before?: string } & Partial<DraftContent>

/** The most texts that are kept in `known`. */
const knownTextsLimit = 20

export function createSessionDraftStore(storage: DraftStorage): SessionDraftStore {
  const drafts = new Map<string, StoredDraft>()
  storage.channel.addEventListener('message', ({ data }: MessageEvent<DraftNews>) => {
    const draft = drafts.get(data.key)
    // News of the text alone must not keep out the files that are still being read.
    void draft?.loaded.then(() => draft.receive(data))
  })
  return {
    draftOf(sessionId) {
      let draft = drafts.get(sessionId)
      if (!draft) drafts.set(sessionId, (draft = new StoredDraft(sessionId, storage)))
      return draft
    },
  }
}

const noContent: DraftContent = { text: '', attachments: [] }

class StoredDraft implements PromptDraft {
  readonly loaded: Promise<void>
  readonly #key: string
  readonly #storage: DraftStorage
  readonly #listeners = new ListenerSet<DraftChange>()
  /** For each table whose write has failed, the function that ends the warning about it. */
  readonly #unstored = new Map<unknown, () => void>()
  readonly #saveText: () => Promise<void>
  readonly #saveAttachments: () => Promise<void>
  #content = noContent
  #storableText = ''
  #lostText = ''
  /** False when another window has changed the text last, and so has stored it. */
  #isTextOurs = false
  #savedAttachments = ''
  #revision = 0
  #changes = 0
  /** The text that the back end last had, as far as this page knows. */
  #base = ''
  /** Texts that the back end may have: those that were sent, and those of other windows on which ours is based. */
  #known: readonly string[] = []
  /** The last text that this window sent to the others, or got from them. */
  #shared = ''
  /** What happened to the draft before the stored one was read. */
  #early: 'typed' | 'replaced' | undefined

  constructor(key: string, storage: DraftStorage) {
    this.#key = key
    this.#storage = storage
    this.#saveText = createLatestWrite(async () => {
      if (!this.#isTextOurs) return
      const [text, lost] = [this.#storableText, this.#lostText]
      const [base, known] = [this.#base, this.#known]
      const stored = { text, isPending: this.#revision < 0, base, known, ...(lost && { lost }) }
      // Other windows are told first, since the page may end before the text is stored.
      this.#tellOthers({ text: stored.text, before: this.#shared })
      this.#shared = stored.text
      await this.#save(storage.texts, stored.text === '' && !stored.isPending ? undefined : stored)
    })
    this.#saveAttachments = createLatestWrite(async () => {
      const attachments = this.#content.attachments.map(withoutProgress)
      await this.#save(storage.attachments, attachments.length === 0 ? undefined : attachments)
      this.#tellOthers({ attachments })
    })
    this.loaded = this.#load()
  }

  readonly subscribe = this.#listeners.add
  read = (): DraftContent => this.#content

  storedText(): string {
    return this.#storableText
  }

  lostText(): string {
    return this.#lostText
  }

  setText(text: string, { shown = false } = {}): void {
    if (!shown && text !== this.#storableText) this.#keepText(text)
    if (text === this.#content.text) return
    this.#early ??= 'typed'
    this.#change({ ...this.#content, text }, 'here')
  }

  setAttachments(attachments: readonly ComposerAttachment[]): void {
    if (attachments === this.#content.attachments) return
    this.#change({ ...this.#content, attachments }, 'here')
    this.#keepAttachments()
  }

  write({ text, attachments }: DraftContent): void {
    this.#early = 'replaced'
    this.#lostText = ''
    this.#keepText(text)
    this.#change({ text, attachments }, 'here')
    this.#keepAttachments()
  }

  clear(): void {
    this.write(noContent)
  }

  receiveText(text: string): void {
    this.#base = text
    this.#known = []
    this.#takeOver(text)
  }

  receive({ text, before, attachments }: Partial<DraftNews>): void {
    // Two windows that were written in at once meet at the back end, which has room for both texts.
    if (text !== undefined && before === this.#storableText) this.#takeOver(text)
    if (!attachments) return
    this.#savedAttachments = describeAttachments(attachments)
    this.#change({ ...this.#content, attachments }, 'elsewhere')
  }

  #takeOver(text: string): void {
    this.#shared = text
    this.#know(text)
    const before = this.#storableText
    if (text === before) return
    // The text that was written here is kept as lost, however often others change the draft after that.
    if (!text.includes(before) && (this.#isTextOurs || this.#lostText === '')) this.#lostText = before
    this.#isTextOurs = false
    this.#storableText = text
    this.#revision = ++this.#changes
    this.#change({ ...this.#content, text }, 'elsewhere')
  }

  #know(text: string): void {
    this.#known = [...this.#known, text].slice(-knownTextsLimit)
  }

  beginSending(text: string): string {
    this.#know(text)
    return this.#base
  }

  rebase(text: string): string {
    const [base, ours] = [this.#base, this.#storableText]
    this.#base = text
    const place = this.#known.lastIndexOf(text)
    // Texts from before this one are forgotten: if the back end has one of them again, somebody else wrote it.
    this.#known = place < 0 ? [] : this.#known.slice(place)
    const both = place < 0 ? mergePrompts(base, text, ours) : ours
    if (both === ours) return ours
    this.#keepText(both)
    this.#change({ ...this.#content, text: both }, 'elsewhere')
    return both
  }

  async save(): Promise<void> {
    await Promise.all([this.#saveText(), this.#saveAttachments()])
  }

  revision(): number {
    return this.#revision
  }

  beginPendingWrite(): number {
    this.#revision = -++this.#changes
    return this.#revision
  }

  markWritten(revision: number): void {
    if (revision !== this.#revision) return
    this.#revision = Math.abs(revision)
    logFailure('noting that a draft was sent', this.#noteWritten())
  }

  /** Marks the text as written, unless another window has stored a newer one that this page doesn't know yet. */
  #noteWritten(): Promise<void> {
    const text = this.#storableText
    return this.#storage.texts.change(this.#key, (stored) => {
      if (stored?.text !== text) return stored
      return text === '' ? undefined : { ...stored, isPending: false }
    })
  }

  async #load(): Promise<void> {
    try {
      const [stored, attachments = []] = await Promise.all([
        this.#storage.texts.get(this.#key),
        this.#storage.attachments.get(this.#key),
      ])
      if (this.#early === 'replaced' || (!stored && attachments.length === 0)) return
      const { text = '', isPending = false, base = '', known = [], lost = '' } = stored ?? {}
      this.#lostText = lost
      this.#base = isPending ? base : text
      if (isPending) this.#known = known
      this.#shared = text
      const wasTyped = this.#early === 'typed'
      const now = wasTyped ? mergeTexts(text, this.#content.text) : text
      this.#savedAttachments = describeAttachments(attachments)
      this.#storableText = now
      if (wasTyped) this.#keepText(now)
      else if (isPending) {
        this.#isTextOurs = true
        this.#revision = -++this.#changes
      }
      this.#change({ text: now, attachments: [...attachments, ...this.#content.attachments] }, 'elsewhere')
    } catch (err) {
      pageLog('drafts', 'reading a draft failed', { key: this.#key, err }, 'warn')
    }
  }

  #change(content: DraftContent, change: DraftChange): void {
    this.#content = content
    this.#listeners.call(change)
  }

  #keepText(text: string): void {
    if (text.includes(this.#lostText)) this.#lostText = ''
    this.#isTextOurs = true
    this.#storableText = text
    this.#revision = -++this.#changes
    void this.#saveText()
  }

  /** Stores the attachments, with their bytes. The progress of an upload alone is no reason for that. */
  #keepAttachments(): void {
    const { attachments } = this.#content
    const description = describeAttachments(attachments)
    if (description === this.#savedAttachments) return
    this.#savedAttachments = description
    void this.#saveAttachments()
  }

  #tellOthers(news: Omit<DraftNews, 'key'>): void {
    this.#storage.channel.postMessage({ key: this.#key, ...news } satisfies DraftNews)
  }

  async #save<Value>(table: DraftsTable<Value>, value: Value | undefined): Promise<void> {
    let isLost = false
    try {
      await table.put(this.#key, value)
    } catch (err) {
      pageLog('drafts', 'storing a draft failed', { key: this.#key, err }, 'warn')
      isLost = value !== undefined
    }
    const release = this.#unstored.get(table)
    if (isLost === (release !== undefined)) return
    if (isLost) this.#unstored.set(table, holdUnsavedWork())
    else this.#unstored.delete(table)
    release?.()
  }
}

/**
 * Merges two edits of a text. An empty side mostly means that the prompt was sent, so only what the other side added
 * since is kept.
 */
function mergePrompts(base: string, theirs: string, ours: string): string {
  const sent = base.trim()
  const isSent = sent !== '' && (theirs.trim() === '' || ours.trim() === '')
  const added = isSent ? findWrittenBehind(theirs + ours, sent) : undefined
  return added ?? mergeEdits(base, theirs, ours)
}

const withoutProgress = ({ status: _status, progress: _progress, ...attachment }: ComposerAttachment) => attachment

const describeAttachments = (attachments: readonly ComposerAttachment[]) =>
  JSON.stringify(attachments.map(({ id, path, uploaded }) => [id, path, uploaded]))

/** The drafts of this page. */
export const sessionDrafts = createSessionDraftStore({
  texts: createDraftsTable('texts'),
  attachments: createDraftsTable('attachments'),
  channel: new BroadcastChannel('orvane-drafts'),
})

/** Adds text to a session's composer that could not go where it was written for. */
export function addToDraft(sessionId: string, text: string): void {
  const draft = sessionDrafts.draftOf(sessionId)
  draft.setText(mergeTexts(draft.read().text, text))
}
