import type { LaunchLink } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { PendingClone, StagedFolder } from '#ui/work/composer/staged-resources.ts'

export const resourceCategories = ['location', 'issue', 'pr', 'note', 'link', 'file'] as const
export type ResourceCategory = (typeof resourceCategories)[number]

/** `browse` asks for a folder at once. */
export type LocationView = 'list' | 'browse'

/** What a composer has staged for a task that is still to be started, and how it takes more. */
export interface CollectTarget {
  staged: readonly TaskResourceRecord[]
  onRemoveStaged: (ids: readonly string[]) => void
  onDescribeStaged: (id: string, text: string) => void
  onAddLinks: (links: readonly LaunchLink[]) => void
  /** `provider`: it comes with an issue or a pull request. */
  onAddWorktree: (config: RepoConfig, origin?: 'provider') => void
  onAddPendingClone: (clone: PendingClone) => void
  onAddFolder: (folder: StagedFolder) => void
  /** The `repoPlaceKey`s of what is staged. */
  stagedSlots: ReadonlySet<string>
  stagedRepoIds: ReadonlySet<string>
}

export type AddResourceTarget = { mode: 'task'; taskId: string } | { mode: 'collect'; collect: CollectTarget }

export type AddResourceDialogProps = AddResourceTarget & {
  /** `kinds` begins with the list of them. Without one, the dialog begins where the person last added something. */
  initialCategory?: ResourceCategory | 'kinds' | undefined
  initialLocationView?: LocationView | undefined
  onClose: () => void
  /** The person follows something in the dialog to another page. */
  onNavigateAway?: (() => void) | undefined
}
