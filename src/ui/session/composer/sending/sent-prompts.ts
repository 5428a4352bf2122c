import { contentHashKey } from '#common/text/content-hash.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import { createId, type ComposerAttachment } from '../attachments/composer-attachment.ts'
import type { DraftContent } from '../drafts/session-drafts.ts'
import { createDraftsTable, type DraftsTable } from '#ui/foundation/drafts/drafts-database.ts'

export interface PromptContent {
  text: string
  attachments: readonly ComposerAttachment[]
  reviewItemIds: readonly string[]
}

/** A prompt that has left the composer and isn't in the transcript yet. */
export interface SentPrompt extends PromptContent {
  promptId: string
  sessionId: string
  /** When it was sent, in milliseconds. */
  sentAt: number
  /**
   * `accepted`: the back end has it. `unconfirmed`: nobody knows whether it does. `rejected`: the back end doesn't have
   * it. `set-aside`: it was never sent, but made room for another one in the composer.
   */
  state: 'sending' | 'accepted' | 'unconfirmed' | 'rejected' | 'set-aside'
  /** Set for an unconfirmed prompt that the back end turned out to lack. It keeps its id when it is sent again. */
  isMissing?: boolean
  /** The stream's epoch when the send failed. */
  epoch: string | null
  /** The prompt is in the composer again. */
  isRestored: boolean
}

/**
 * Remembers sent prompts until the transcript has them, also after the page has ended. So no prompt is lost, and no
 * content reaches the agent under two ids.
 */
export class SentPrompts {
  /**
   * Prompts that were taken back from the queue, by id. They return to the composer when the stream shows that the
   * agent won't get them. They outlive the view in which they were taken back.
   */
  readonly takenBack = new Map<string, { sessionId: string; content: DraftContent }>()
  /**
   * The sessions whose prompt is still in the composer while its files are uploaded. Who leaves the view and comes back
   * finds it there, and must not send it twice.
   */
  readonly leaving = new Set<string>()
  readonly #table: DraftsTable<SentPrompt>
  readonly #changed = new ListenerSet<void>()
  #prompts: readonly SentPrompt[] = []

  constructor(table: DraftsTable<SentPrompt>) {
    this.#table = table
  }

  readonly subscribe = this.#changed.add
  /** The prompts; the same array until something changes. */
  readonly list = (): readonly SentPrompt[] => this.#prompts

  find(promptId: string): SentPrompt | undefined {
    return this.#prompts.find((prompt) => prompt.promptId === promptId)
  }

  put(prompt: SentPrompt): void {
    this.#show(prompt)
    this.#store(prompt.promptId)
  }

  change(promptId: string, changes: Partial<SentPrompt>): void {
    const prompt = this.find(promptId)
    if (prompt) this.put({ ...prompt, ...changes })
  }

  remove(promptId: string): void {
    if (!this.find(promptId)) return
    this.#drop(promptId)
    this.#store(promptId)
  }

  /**
   * The prompt is in the composer again. It is forgotten only when the draft is stored: until then, the next page would
   * need it.
   */
  giveBack(promptId: string, draftSaved: Promise<void>): void {
    const prompt = this.find(promptId)
    if (!prompt) return
    // Only an unconfirmed prompt may have arrived after all, so only that one is remembered.
    if (prompt.state === 'unconfirmed') this.#show({ ...prompt, isRestored: true })
    else this.#drop(promptId)
    void draftSaved.then(() => this.#store(promptId))
  }

  /** The prompt's id: the one of an earlier send with the same content whose outcome is unknown, or a new one. */
  resolvePromptId(sessionId: string, stream: SessionStreamState | undefined, content: PromptContent): string {
    const epoch = stream?.epoch ?? null
    const fingerprint = promptFingerprint(content)
    const earlier = this.#prompts.find(
      (prompt) =>
        prompt.sessionId === sessionId &&
        prompt.state === 'unconfirmed' &&
        prompt.epoch === epoch &&
        promptFingerprint(prompt) === fingerprint,
    )
    if (earlier) return earlier.promptId
    const sharedId = stream && sharedPromptId(stream, fingerprint)
    return sharedId && !this.find(sharedId) ? sharedId : createId()
  }

  /** Removes and answers the prompts that the transcript shows. */
  takeConfirmed(sessionId: string, stream: SessionStreamState): SentPrompt[] {
    const own = this.#prompts.filter((prompt) => prompt.sessionId === sessionId)
    const [confirmed, others] = partition(own, ({ promptId }) => isPromptInStream(stream, promptId))
    // In a log that was begun anew, the old id says nothing any more.
    const outdated = others.filter(({ isRestored, epoch }) => isRestored && epoch !== stream.epoch)
    for (const { promptId } of [...confirmed, ...outdated]) this.remove(promptId)
    return confirmed
  }

  /** The prompts that an earlier page was sending when it ended, or could not put back, in the order of sending. */
  async readLeftBehind(sessionId: string): Promise<SentPrompt[]> {
    try {
      const stored = await this.#table.getAll()
      return stored
        .filter((prompt) => prompt.sessionId === sessionId && !this.find(prompt.promptId))
        .sort((prompt, other) => prompt.sentAt - other.sentAt)
    } catch (err) {
      pageLog('drafts', 'reading sent prompts failed', { sessionId, err }, 'warn')
      return []
    }
  }

  #show(prompt: SentPrompt): void {
    this.#set([...this.#prompts.filter(({ promptId }) => promptId !== prompt.promptId), prompt])
  }

  #drop(promptId: string): void {
    this.#set(this.#prompts.filter((prompt) => prompt.promptId !== promptId))
  }

  #set(prompts: readonly SentPrompt[]): void {
    this.#prompts = prompts
    this.#changed.call()
  }

  #store(promptId: string): void {
    const prompt = this.find(promptId)
    // The back end has an accepted prompt, so this page only shows it and stores it no longer.
    this.#table.put(promptId, prompt?.state === 'accepted' ? undefined : prompt).catch((err: unknown) => {
      pageLog('drafts', 'storing a sent prompt failed', { promptId, err }, 'warn')
    })
  }
}

function partition<Item>(items: readonly Item[], isFirst: (item: Item) => boolean): [Item[], Item[]] {
  const { true: first = [], false: second = [] } = Object.groupBy(items, (item) => `${isFirst(item)}`)
  return [first, second]
}

/**
 * A text that is equal for prompts that a person would call the same. Uploaded files count under the name that they had
 * before.
 */
export function promptFingerprint({ text, attachments, reviewItemIds }: PromptContent): string {
  const files = attachments.map(({ id, path, uploaded }) => (uploaded || path === undefined ? id : path))
  return JSON.stringify([text, files, reviewItemIds])
}

export const isPromptInStream = (stream: SessionStreamState, promptId: string): boolean =>
  stream.deliveredPromptIds.has(promptId) ||
  stream.droppedPromptIds.has(promptId) ||
  stream.queuedPrompts.some((prompt) => prompt.promptId === promptId) ||
  stream.messages.some((entry) => entry.type === 'user' && entry.promptId === promptId)

/**
 * An id made from the prompt and the row before it. Two devices that send the shared draft at once make the same id,
 * and the back end takes each id only once; the same words sent later get another. Undefined when the transcript's last
 * prompt isn't loaded.
 */
function sharedPromptId(stream: SessionStreamState, fingerprint: string): string | undefined {
  const { baseSeq = 0, epoch, messages, queuedPrompts } = stream
  const { sourceSeq: lastSent = 0 } = messages.findLast(({ type }) => type === 'user') ?? {}
  if (lastSent <= baseSeq) return undefined
  const id = contentHashKey(JSON.stringify([epoch, lastSent, queuedPrompts.at(-1)?.promptId, fingerprint])).key
  return isPromptInStream(stream, id) ? undefined : id
}

/** One store per page. */
export const sentPrompts = new SentPrompts(createDraftsTable('sentPrompts'))
