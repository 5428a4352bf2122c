/*
 * Turns a task's resources and related tasks into the text that an agent is shown, and into hashes
 * that tell whether it has to be shown again. Both use the same filter and the same line builders,
 * so a change in a line also changes the hash of its section. The block keeps the order of its
 * input, while the hashes are taken over sorted entries, so a mere change of order does not count.
 * Planned places go into the hashes only and have no line in the block.
 */
import { createHash } from 'node:crypto'
import { injectedContextTag } from '#common/prompts/injected-context.ts'
import type { PlannedPlace } from '#backend/storage/tables/planned-places.ts'
import { compareText } from '#common/text/compare-text.ts'
import { contextBlock, escapeContextBlockBody } from './context-block.ts'
import type { RelatedTask } from './task-relations.ts'

/** What is read here of a task's resource records. */
export type TaskResource =
  | {
      kind: 'worktree'
      id: string
      repo: { id: string; name: string }
      path: string | null
      base: string | null
      mergeTarget?: string | null
      goneAt: string | null
    }
  | { kind: 'folder'; id: string; path: string; bindingState: string; onDisk?: boolean }
  | { kind: 'file'; id: string; path: string; description?: string | null; bindingState: string; onDisk?: boolean }
  | { kind: 'link'; id: string; url: string; linkKind?: string; title?: string | null; bindingState: string }
  | { kind: 'note'; id: string }

/** How a repository is presented. */
export interface RepoMeta {
  displayName?: string
  description?: string | null
}
/**
 * Keyed by the `repo.id` of a worktree. A repository without an entry is shown under its own name
 * and without a remark.
 */
export type RepoMetaById = ReadonlyMap<string, RepoMeta>

export interface TaskRelations {
  relatedTasks: readonly RelatedTask[]
}

/** Hashes of what a session was told, by section. */
export type TaskResourceSections = Record<'places' | 'files' | 'links' | 'related', string>

const { contextItem: itemTag, taskResources: resourcesTag } = injectedContextTag
const preface = `The <${resourcesTag}> block below lists the worktrees, folders, files and links attached to this task (notes come as <${itemTag}> items). Only the latest such block is current, even when it lists fewer or none. You may read the listed paths, whether a file was linked from elsewhere or uploaded.`
const relationsPreface =
  ' Related tasks are Orvane tasks linked to this one; task_get gives each relation, and task_list (family:true) lists them.'
const emptyLine = '(nothing is attached to this task)'

export function renderTaskResourcesBlock(
  resources: readonly TaskResource[],
  firstTime: boolean,
  repoMeta: RepoMetaById,
  { relatedTasks }: TaskRelations,
): string {
  const lines = resources.filter(isListable).map((resource) => resourceLine(resource, repoMeta))
  // Checked before the relations are added: a task with two related tasks and no resources gets
  // this line and then two relation lines.
  if (lines.length === 0) lines.push(emptyLine)
  lines.push(...relatedTasks.map(relationLine))
  const block = contextBlock(resourcesTag, {}, escapeContextBlockBody(lines.join('\n')))
  if (!firstTime) return block
  return `${preface}${relatedTasks.length > 0 ? relationsPreface : ''}\n\n${block}`
}

type ListableResource = Exclude<TaskResource, { kind: 'note' }>

/**
 * Whether the list of resources has this one. Notes are told as items of their own, and what is set aside is not told
 * at all.
 */
function isListable(resource: TaskResource): resource is ListableResource {
  // A worktree has no `bindingState` and is listed even when it is gone from disk, which its line
  // then says. The kinds are compared first because that narrows the type to those that have the
  // field.
  return resource.kind !== 'note' && (resource.kind === 'worktree' || resource.bindingState === 'live')
}

function resourceLine(resource: ListableResource, repoMeta: RepoMetaById): string {
  switch (resource.kind) {
    case 'worktree':
      return worktreeLine(resource, repoMeta.get(resource.repo.id))
    case 'folder':
      return `folder: ${resource.path}${goneMark(resource.onDisk === false)}`
    case 'file':
      return `file: ${resource.path}${goneMark(resource.onDisk === false)}${remark(resource.description)}`
    case 'link':
      return `${linkNames.get(resource.linkKind) ?? 'link'}: ${resource.url}${remark(resource.title)}`
  }
}

/**
 * The key type admits undefined so that a link without `linkKind` can be looked up as it is. It
 * finds nothing and, like an unknown kind, is called `link`.
 */
const linkNames = new Map<string | undefined, string>([
  ['pr', 'pull request'],
  ['issue', 'issue'],
])

function worktreeLine(worktree: Extract<TaskResource, { kind: 'worktree' }>, meta: RepoMeta | undefined): string {
  // With `mergeTarget` null and `base` at `main`, the line says `merge target: main`. When both
  // are null, the fact is left out.
  const target = worktree.mergeTarget ?? worktree.base
  const facts = [`repo: ${meta?.displayName ?? worktree.repo.name}`, ...(target ? [`merge target: ${target}`] : [])]
  const path = worktree.path ?? '(path not yet known)'
  return `worktree: ${path} (${facts.join(', ')})${goneMark(worktree.goneAt !== null)}${remark(meta?.description)}`
}

/**
 * Folders and files pass `onDisk === false`, so one whose `onDisk` is undefined gets no mark.
 */
const goneMark = (isGone: boolean) => (isGone ? ' (gone from disk)' : '')

/**
 * Folds line breaks and runs of blanks into one blank, because a resource takes one line. Null, or
 * text of white space alone, adds nothing, not even the dash.
 */
function remark(text: string | null | undefined): string {
  const line = text?.replace(/\s+/g, ' ').trim()
  return line ? ` — ${line}` : ''
}

const relationLine = ({ otherId, otherName, phrase }: RelatedTask) =>
  `related task: "${otherName.replace(/\s+/g, ' ').trim()}" (task:${otherId}), ${phrase} this task`

/** Hashes of what an agent is told, which are stored so that it is told again only when something has changed. */
export function taskResourceSections(
  resources: readonly TaskResource[],
  repoMeta: RepoMetaById,
  { relatedTasks }: TaskRelations,
  plannedPlaces: readonly PlannedPlace[] = [],
): TaskResourceSections {
  const listable = resources.filter(isListable).toSorted((a, b) => compareText(a.id, b.id))
  // The id goes in beside the line, so that replacing a resource with another one of the same text
  // still changes the hash.
  const linesOf = (...kinds: ListableResource['kind'][]) =>
    listable
      .filter(({ kind }) => kinds.includes(kind))
      .map((resource) => [resource.id, resourceLine(resource, repoMeta)])
  // A new branch name or a new error is enough to change the `places` hash, although the block
  // stays the same.
  const planned = plannedPlaces
    .toSorted((a, b) => compareText(a.repoId, b.repoId))
    .map(({ repoId, config, lastError }) => [repoId, config.branchName ?? null, lastError])
  return {
    places: hashOf([linesOf('worktree', 'folder'), planned]),
    files: hashOf(linesOf('file')),
    links: hashOf(linesOf('link')),
    related: hashOf(relatedTasks.map(relationLine).toSorted()),
  }
}

/** One text that stands for the hashes of all sections. */
export function taskResourcesFingerprint({ places, files, links, related }: TaskResourceSections): string {
  return hashOf([places, files, links, related])
}

/**
 * The JSON form keeps the bounds between entries, so `['a', 'b']` and `['ab']` differ. Order
 * counts too, which is why lists are sorted before they come here. The 32 hex digits are the first
 * 128 bits of the digest.
 */
const hashOf = (value: unknown) => createHash('sha256').update(JSON.stringify(value)).digest('hex').slice(0, 32)
