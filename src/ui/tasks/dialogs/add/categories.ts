/*
 * Sorts the resources of a task into the kinds of the add dialog and decides which kind comes
 * first. One table gives the kinds their order, label and icon, and dialogCategories narrows it by
 * mode or by given keys. The keys that are left are what firstCategory may choose from, with
 * categoryOf telling it where each resource belongs.
 */
import { File, FolderGit2, GitPullRequest, CircleDot, Link, NotebookText } from 'lucide-react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import type { AddResourceTarget, ResourceCategory } from './dialog-input.ts'

export interface DialogCategory {
  key: ResourceCategory
  label: PlainMessageKey
  icon: IconComponent
}

const categories: readonly DialogCategory[] = [
  { key: 'location', label: 'taskDetail.addDialog.category.location', icon: FolderGit2 },
  { key: 'issue', label: 'taskDetail.addDialog.category.issue', icon: CircleDot },
  { key: 'pr', label: 'taskDetail.addDialog.category.pr', icon: GitPullRequest },
  { key: 'note', label: 'taskDetail.addDialog.category.note', icon: NotebookText },
  { key: 'link', label: 'taskDetail.addDialog.category.link', icon: Link },
  { key: 'file', label: 'taskDetail.addDialog.category.file', icon: File },
]

/** A composer has its own ways to take files, and no notes. */
const collected: readonly ResourceCategory[] = ['location', 'issue', 'pr', 'link']

export function dialogCategories(mode: AddResourceTarget['mode'], keys?: readonly string[]): readonly DialogCategory[] {
  // Given keys win over the mode and keep their own order. A key that is not in the table adds
  // nothing.
  if (keys) return keys.flatMap((key) => categories.find((category) => category.key === key) ?? [])
  return mode === 'collect' ? categories.filter(({ key }) => collected.includes(key)) : categories
}

export function categoryOf(resource: TaskResourceRecord): ResourceCategory {
  switch (resource.kind) {
    case 'worktree':
    case 'folder':
      return 'location'
    case 'link':
      // A link of another kind, or of none, is listed among the plain links.
      return resource.linkKind === 'issue' || resource.linkKind === 'pr' ? resource.linkKind : 'link'
    // The remaining kinds, such as notes and files, have the same name as their category.
    default:
      return resource.kind
  }
}

/** The links that can't be added once more. One that was archived comes back when it is added; a removal is undone. */
export const heldUrls = (resources: readonly TaskResourceRecord[]): string[] =>
  resources.flatMap((resource) =>
    resource.kind === 'link' && resource.bindingState !== 'archived' ? resource.url : [],
  )

interface FirstCategoryInput {
  requested: string | undefined
  remembered: string | undefined
  /** Nothing while they are read. */
  resources: readonly TaskResourceRecord[] | undefined
  kinds: readonly ResourceCategory[]
}

/** Nothing while the task's resources have to be waited for. */
export function firstCategory(input: FirstCategoryInput): ResourceCategory | undefined {
  const { requested, remembered, resources, kinds } = input
  // Both have to be among the offered kinds: a remembered 'note' is passed over in a composer,
  // which has no notes.
  const named = kinds.find((kind) => kind === requested) ?? kinds.find((kind) => kind === remembered)
  if (named) return named
  if (!resources) return undefined
  const newest = new Map<ResourceCategory, number>()
  for (const resource of resources) {
    const addedAt = Date.parse(resource.addedAt)
    const category = categoryOf(resource)
    // A time that can't be parsed would turn the maximum below into NaN and hide the valid ones.
    if (resource.bindingState !== 'live' || Number.isNaN(addedAt)) continue
    newest.set(category, Math.max(addedAt, newest.get(category) ?? 0))
  }
  // Zero stands for a kind without a live resource. Resources of kinds that are not offered have
  // no say, as only the given kinds are looked up.
  const latest = Math.max(...kinds.map((kind) => newest.get(kind) ?? 0))
  // On a tie the kind listed first wins: with note and file both at 500, the note comes first in
  // the table and is taken. Without any time it is the first kind, or 'location' if no kinds were
  // given.
  return (latest > 0 ? kinds.find((kind) => newest.get(kind) === latest) : kinds[0]) ?? 'location'
}
