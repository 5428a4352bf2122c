import { createDraftsTable, type DraftsTable } from '#ui/foundation/drafts/drafts-database.ts'
import { createLatestWrite } from '#ui/foundation/drafts/latest-write.ts'
import { logFailure, pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { createUnsavedHold } from '#ui/foundation/unsaved-work.ts'
import type { ComposerAttachment } from '#ui/session/composer/attachments/composer-attachment.ts'
import { mergeIntoDraft } from '#ui/session/composer/drafts/merge-drafts.ts'
import { sessionDrafts, type DraftContent, type PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import type { DraftAgent } from '../agent/use-composer-agent.ts'
import { sameDraftValue, toNewTaskDraft, type NewTaskDraft } from '../staged/new-task-draft.ts'
import { stagedSince } from '../staged/removal.ts'
import { stageRepo } from '../staged/stage-repo.ts'
import { startStagedResources } from '../staged/start-staged.ts'
import type { AutoSeed, NewTaskSeed, StagedResources } from '#ui/work/composer/staged-resources.ts'

/** What a composer of new tasks holds beside its prompt. */
export interface CompositionContent {
  staged: StagedResources
  agent: DraftAgent
  /** Links that came with what the composer began with. */
  seededLinkUrls: ReadonlySet<string>
}

interface StoredComposition extends Omit<NewTaskDraft, 'prompt' | 'attachments'>, DraftAgent {
  edits?: NewTaskSeed['edits']
  appliedAutoSeed?: AutoSeed
}

/** What a launch has taken along. Whatever was added since then belongs to the next task. */
export interface SentTask extends Pick<DraftContent, 'attachments'> {
  staged: StagedResources
}

/** A new task that is being written. */
export interface TaskComposition {
  readonly prompt: PromptDraft
  /** Null until what was stored is there. */
  readonly content: Omit<PageValue<CompositionContent | null>, 'set'>
  change: (next: (content: CompositionContent) => CompositionContent) => void
  /** As a composer would begin with it again. */
  toSeed: () => NewTaskSeed
  /** Without `sent`, nothing stays. */
  clear: (sent?: SentTask) => void
  /** Completes once the next page would find what stands here. */
  save: () => Promise<void>
}

const contentOf = (seed: NewTaskSeed, { agent, agentChosen, strategy }: DraftAgent = {}): CompositionContent => ({
  staged: startStagedResources(seed),
  agent: { agent, agentChosen, strategy },
  seededLinkUrls: new Set(seed.links?.map(({ url }) => url)),
})

/** Nobody has decided anything: what stands there, the composer has put there by itself. */
const isUntouched = ({ agent, staged }: CompositionContent): boolean => {
  const { autoSeedLocked, files, folders, links, pendingClones, repoPicked, sourceSession, stagedUploads } = staged
  const lists = [files, folders, links, pendingClones, stagedUploads]
  return (
    !autoSeedLocked && !repoPicked && !sourceSession && !agent.agentChosen && lists.every(({ length }) => length === 0)
  )
}

function toStored(content: CompositionContent): StoredComposition | undefined {
  if (isUntouched(content)) return undefined
  const { agent, seededLinkUrls, staged } = content
  const { appliedAutoSeed, autoSeedLocked, repoBaseline, repoPicked } = staged
  return {
    ...toNewTaskDraft(staged, { text: '', attachments: [], seededLinkUrls }),
    ...(agent.agentChosen && agent),
    ...(autoSeedLocked && { edits: { repoBaseline, repoPicked } }),
    ...(appliedAutoSeed && { appliedAutoSeed }),
  }
}

/** Other windows of this browser that write the same task. */
const channel = new BroadcastChannel('orvane-new-tasks')

class StoredTaskComposition implements TaskComposition {
  readonly prompt: PromptDraft
  readonly content = createPageValue<CompositionContent | null>(null)
  readonly #surface: string
  readonly #table: DraftsTable<StoredComposition>
  readonly #write: () => Promise<void>
  readonly #holdPage = createUnsavedHold()
  /** The composition as it was read or written last. */
  #stored: StoredComposition | undefined
  readonly loaded: Promise<void>

  constructor(surface: string) {
    this.#surface = surface
    this.prompt = sessionDrafts.draftOf(surface)
    this.#table = createDraftsTable('newTasks')
    this.#write = createLatestWrite(async () => {
      const content = this.content.read()
      const next = content && toStored(content)
      // Windows that tell each other of nothing new would go on with that for ever.
      if (next === null) return
      if (sameDraftValue(next, this.#stored)) return this.#holdPage(false)
      const before = this.#stored
      // At once: a page that ends compares its last write with one that is still on its way.
      this.#stored = next
      try {
        await this.#table.put(surface, next)
        this.#holdPage(false)
        channel.postMessage(surface)
      } catch (err) {
        this.#stored = before
        this.#holdPage(next !== undefined)
        this.#warn('storing')(err)
      }
    })
    channel.addEventListener('message', ({ data }) => data === surface && void this.load())
    this.loaded = this.load()
  }

  async load(): Promise<void> {
    const stored = (await this.#table.get(this.#surface).catch(this.#warn('reading'))) ?? undefined
    if (this.content.read() && sameDraftValue(stored, this.#stored)) return
    this.#stored = stored
    const seed: NewTaskSeed = stored ? { ...stored, draftRestored: true } : {}
    const content = contentOf(seed, stored)
    this.content.set({ ...content, seededLinkUrls: new Set(stored?.seededLinkUrls) })
  }

  change = (next: (content: CompositionContent) => CompositionContent): void => {
    const before = this.content.read()
    if (!before) return
    const after = next(before)
    if (after === before) return
    this.content.set(after)
    void this.#write()
  }

  toSeed = (): NewTaskSeed => seedOf(this)

  clear = (sent?: SentTask): void => {
    clearPrompt(this.prompt, sent)
    // The next task begins with the agent that was just used.
    const { agent: { agent, strategy } = {}, staged } = this.content.read() ?? {}
    const next = contentOf({}, { agent, strategy })
    this.content.set(sent && staged ? { ...next, staged: stagedSince(staged, sent.staged) } : next)
    void this.#write()
  }

  save = async (): Promise<void> => {
    await Promise.all([this.prompt.save(), this.#write()])
  }

  #warn = (action: string) => (err: unknown) =>
    pageLog('drafts', `${action} a new task failed`, { surface: this.#surface, err }, 'warn')
}

function clearPrompt(prompt: PromptDraft, sent: Pick<SentTask, 'attachments'> | undefined): void {
  const isSent = ({ id }: ComposerAttachment) => !sent || sent.attachments.some((each) => each.id === id)
  const attachments = prompt.read().attachments.filter((attachment) => !isSent(attachment))
  if (attachments.length > 0) prompt.write({ text: '', attachments })
  else prompt.clear()
}

/** What the task has taken over from the session that it goes on from is no longer to be said there. */
function clearSource(seed: NewTaskSeed): void {
  const attachments = attachmentsOf(seed)
  if (!seed.sourceSession || (!seed.prompt && attachments.length === 0)) return
  const draft = sessionDrafts.draftOf(seed.sourceSession.sessionId)
  if (draft.read().text === seed.prompt) clearPrompt(draft, { attachments })
}

function seedOf({ content, prompt }: Pick<TaskComposition, 'content' | 'prompt'>): NewTaskSeed {
  const { text, attachments } = prompt.read()
  const { staged, seededLinkUrls, agent } = content.read() ?? contentOf({})
  const { seededLinkUrls: _urls, ...draft } = toNewTaskDraft(staged, { text, attachments, seededLinkUrls })
  const { repoBaseline, repoPicked } = staged
  return { ...draft, ...agent, draftRestored: true, edits: { repoBaseline, repoPicked } }
}

const compositions = new Map<string, StoredTaskComposition>()

function findStored(surface: string): StoredTaskComposition {
  const known = compositions.get(surface) ?? new StoredTaskComposition(surface)
  compositions.set(surface, known)
  return known
}

/** What stands in the launcher, in whichever window that is opened. */
export const launcherComposition = (): TaskComposition => findStored('launcher')

const attachmentsOf = ({ attachments = [] }: NewTaskSeed): ComposerAttachment[] =>
  attachments.map(({ status: _status, ...attachment }) => attachment)

/** What somebody else asks to start. It is not stored, and takes nothing away from what the person is writing. */
export function seededComposition(seed: NewTaskSeed): TaskComposition {
  endLateWords()
  const content = createPageValue<CompositionContent | null>(contentOf(seed, seed))
  const prompt = sessionDrafts.draftOf('launcher-seed')
  const text = [seed.action?.prompt, seed.prompt].filter(Boolean).join('\n\n')
  prompt.write({ text, attachments: attachmentsOf(seed) })
  const composition: TaskComposition = {
    prompt,
    content,
    change: (next) => content.set(next(content.read()!)),
    toSeed: () => seedOf(composition),
    clear(sent) {
      clearPrompt(prompt, sent)
      if (!sent) return
      composition.change((before) => ({ ...before, staged: stagedSince(before.staged, sent.staged) }))
      clearSource(seed)
    },
    save: async () => {},
  }
  return composition
}

let stopFollowing = (): void => {}

/** A seeded form is shown, which may be the one that has closed last. */
export function endLateWords(): void {
  stopFollowing()
}

/** What somebody dictates may be written down only after a seeded form has closed. Then it joins the launcher. */
export function keepLateWords({ prompt }: TaskComposition): void {
  let { text: known } = prompt.read()
  stopFollowing = prompt.subscribe((change) => {
    const { text } = prompt.read()
    const late = text.startsWith(known) ? text.slice(known.length).trim() : ''
    known = text
    if (change === 'here' && late !== '') logFailure('keeping late words', joinLauncher({ prompt: late }))
  })
}

/** Puts a task that was not launched back into the launcher. False where the person has begun another there. */
export async function keepInLauncher(seed: NewTaskSeed): Promise<boolean> {
  const launcher = findStored('launcher')
  await Promise.all([launcher.loaded, launcher.prompt.loaded])
  const { text, attachments } = launcher.prompt.read()
  const content = launcher.content.read()
  if (text.trim() !== '' || attachments.length > 0 || (content && !isUntouched(content))) return false
  launcher.prompt.write({ text: seed.prompt ?? '', attachments: attachmentsOf(seed) })
  launcher.change(() => contentOf({ ...seed, draftRestored: true }, seed))
  await launcher.save()
  return true
}

/** Adds what a person has made of a task that somebody else had asked for. Nothing that stands there is lost. */
export async function joinLauncher(left: NewTaskSeed): Promise<void> {
  if (await keepInLauncher(left)) return
  const { prompt, change } = launcherComposition()
  prompt.write(mergeIntoDraft(prompt.read(), { text: left.prompt ?? '', attachments: attachmentsOf(left) }))
  const { staged: added } = contentOf(left)
  change((content) => ({ ...content, staged: mergeStaged(content.staged, added) }))
}

const joined = <Item>(list: readonly Item[], more: readonly Item[], keyOf: (item: Item) => string): readonly Item[] => [
  ...list,
  ...more.filter((item) => !list.some((each) => keyOf(each) === keyOf(item))),
]

function mergeStaged(staged: StagedResources, added: StagedResources): StagedResources {
  const repos = added.repos.reduce((before, { config }) => stageRepo(before, config), staged)
  return {
    ...repos,
    pendingClones: joined(staged.pendingClones, added.pendingClones, ({ cloneUrl }) => cloneUrl),
    links: joined(staged.links, added.links, ({ url }) => url),
    folders: joined(staged.folders, added.folders, ({ resourceId }) => resourceId),
    files: joined(staged.files, added.files, ({ resourceId }) => resourceId),
    stagedUploads: joined(staged.stagedUploads, added.stagedUploads, ({ stagedPath }) => stagedPath),
  }
}
