/*
 * Reduces what stands in a composer to a plain draft that can be stored as JSON, and compares such
 * drafts by value. Both halves treat a missing member and an undefined one alike, so a draft still
 * equals itself after it was stored and read back.
 */
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { DraftAttachment } from '#ui/foundation/drafts/composer-draft.ts'
import type { NewTaskSeed, StagedResources } from '#ui/work/composer/staged-resources.ts'
import { ownedByPlace } from './start-staged.ts'

/** What a composer of new tasks leaves behind. What it lacks is absent. */
export interface NewTaskDraft extends Pick<
  NewTaskSeed,
  'prompt' | 'attachments' | 'links' | 'pendingClones' | 'pasteRecords' | 'sourceSession' | 'folders' | 'files'
> {
  /**
   * Bare configs: the ids of the chips aren't kept.
   */
  repos?: RepoConfig[]
  stagedUploads?: StagedResources['stagedUploads']
  /** Links that came with what the composer began with. */
  seededLinkUrls?: readonly string[]
}

export interface ComposerWords {
  text: string
  attachments: readonly DraftAttachment[]
  seededLinkUrls: ReadonlySet<string>
}

export function toNewTaskDraft(staged: StagedResources, words: ComposerWords): NewTaskDraft {
  const { files, folders, links, pendingClones, repos, sourceSession, stagedUploads } = staged
  // Paste records name chips by id, which the saved configs lack, so `ownedByPlace` ties them to
  // places in `repos` instead.
  const lists = {
    attachments: words.attachments,
    repos: repos.map(({ config }) => config),
    pendingClones,
    pasteRecords: ownedByPlace(staged.pasteRecords, repos),
    links,
    seededLinkUrls: [...words.seededLinkUrls],
    folders,
    files,
    stagedUploads,
  }
  // Blank text gives no prompt, but other text keeps its spaces: ` Mend it ` is stored as it is.
  return {
    ...(words.text.trim() !== '' && { prompt: words.text }),
    ...(Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length > 0)) as NewTaskDraft),
    ...(sourceSession && { sourceSession }),
  }
}

const entriesOf = (value: object) => Object.entries(value).filter(([, entry]) => entry !== undefined)

/** Members without a value don't count. */
export function sameDraftValue(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  // Without this, an empty array would equal an empty object.
  if (Array.isArray(one) !== Array.isArray(other)) return false
  // Looked up by key, so the order of members doesn't matter.
  const others = new Map(entriesOf(other))
  const entries = entriesOf(one)
  return (
    entries.length === others.size &&
    entries.every(([key, value]) => others.has(key) && sameDraftValue(value, others.get(key)))
  )
}
