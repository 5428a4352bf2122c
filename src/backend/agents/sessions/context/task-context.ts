/*
 * Gathers what a session can be told of its task into one plain object, from the task itself, a
 * resource lister passed in by the caller and the database. The attached worktrees decide which
 * repositories are asked for their branches, while names and descriptions are read for all known
 * repositories.
 */
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { ownWordsOf, type ContextItem } from './context-items.ts'
import { relatedTasksOf, type RelatedTask } from './task-relations.ts'
import type { RepoMeta, TaskResource } from './task-resources.ts'

/** What a session can be told of its task. */
export interface TaskContext {
  name: string
  prompt: string
  resources: TaskResource[]
  notes: { title: string | null; content: string }[]
  /**
   * Covers all listed worktrees of the repositories involved, not just the attached ones.
   */
  branchByWorktreeId: Map<string, string | null>
  repoMetaById: Map<string, RepoMeta>
  relatedTasks: RelatedTask[]
}

/** @uncalled */
export function taskContextFor(
  database: Pick<AppDatabase, 'getRepos' | 'listWorktrees' | 'taskRelationships' | 'familyAdoptions' | 'getTaskName'>,
  taskId: string,
  task: { name: string; prompt: string; contextItems: readonly ContextItem[] },
  listTaskResources: (taskId: string) => readonly TaskResource[],
): TaskContext {
  // Resources without a binding state pass; those with one must be live.
  const resources = listTaskResources(taskId).filter(
    (resource) => !('bindingState' in resource) || resource.bindingState === 'live',
  )
  // The set keeps a repository with several attached worktrees from being listed twice.
  const repoIds = new Set(resources.flatMap((resource) => (resource.kind === 'worktree' ? resource.repo.id : [])))
  const worktrees = [...repoIds].flatMap((repoId) => database.listWorktrees(repoId))
  // The prompt has its own field, so it is kept out of the notes. Launch texts lose the context
  // once sent before them.
  return {
    name: task.name,
    prompt: task.prompt,
    resources,
    notes: task.contextItems
      .filter(({ type, origin }) => type === 'markdown' && origin !== 'prompt')
      .map(({ title = null, content = '', origin }) => ({
        title,
        content: origin === 'launch' ? ownWordsOf(content) : content,
      })),
    branchByWorktreeId: new Map(worktrees.map(({ id, branch }) => [id, branch])),
    repoMetaById: repoMetaOf(database),
    relatedTasks: relatedTasksOf(database, taskId),
  }
}

/** How every known repository is presented. */
export function repoMetaOf(database: Pick<AppDatabase, 'getRepos'>): Map<string, RepoMeta> {
  const repos = database.getRepos()
  // Names are worked out from the whole list at once, not per repository.
  const displayNames = repoDisplayNames(repos)
  return new Map(repos.map(({ id, description }) => [id, { displayName: displayNames.get(id), description }]))
}
