/*
 * Carries out the picks, either as requests for a task that exists or as calls to the composer
 * that collects them. Each picked place is compared with `resources` once more, so one that is
 * there already is not added twice. For a task, the requests are started side by side and the
 * returned function ends without waiting for them. `run` follows up those for adding places and
 * removing worktrees; other removals go to `removeResources`.
 */
import { useQueryClient } from '@tanstack/react-query'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isQuiet } from '#ui/work/agents/error-kinds.ts'
import { settlePlace } from '#ui/tasks/composer/repo/settle-place.ts'
import { useBindTaskFsResource } from '#ui/work/tasks/task-resources.ts'
import { useCreateTaskWorktree, useRemoveTaskWorktree } from '#ui/work/tasks/task-worktrees.ts'
import type { AddResourceTarget } from '../dialog-input.ts'
import type { LocationPicks } from './location-picks.ts'
import { isNewPlace } from './location-slot.ts'

interface CommitInput {
  target: AddResourceTarget
  resources: readonly TaskResourceRecord[]
  /** Takes folders out of the task. */
  removeResources: (resources: readonly TaskResourceRecord[]) => void
}

/** Gives the task what was picked. Nobody waits for it: each failure is told by itself, when the dialog may be gone. */
export function useCommitPicks({ target, resources, removeResources }: CommitInput): (picks: LocationPicks) => void {
  const t = useTranslation()
  const reads = { client: useBackendClient(), queryClient: useQueryClient() }
  // `mutateAsync` rejects on failure, which lets `run` tell it with the name of the place.
  const { mutateAsync: createWorktree } = useCreateTaskWorktree({ failed: null })
  const { mutateAsync: bindFolder } = useBindTaskFsResource({ failed: null })
  const { mutateAsync: removeWorktree } = useRemoveTaskWorktree({ failed: null })
  // Catches every rejection, so none is left unhandled. `name` is passed in at the start, so the
  // toast needs nothing from the dialog.
  const run = (request: Promise<unknown>, key: 'addFailed' | 'removeFailed', name: string) =>
    void request.catch((err: Error) => {
      if (isQuiet(err)) return
      toast.error({ title: t(`taskDetail.addDialog.locationList.${key}`, { name }), cause: err })
    })

  // The place is settled before the worktree is asked for. If settling fails, the same promise
  // rejects, and `run` reports it as a failed add.
  const addPlace = async (taskId: string, config: RepoConfig) =>
    createWorktree({ taskId, repoConfig: await settlePlace(config, '', reads) })

  return ({ picked, clones, removed }) => {
    for (const { item, configs } of picked) {
      const { name, path } = item
      if (item.kind === 'folder' && isNewPlace(target, resources, item)) {
        const { resourceId } = item
        if (target.mode === 'collect') target.collect.onAddFolder({ resourceId, path, name })
        else run(bindFolder({ taskId: target.taskId, resourceId }), 'addFailed', name)
      }
      for (const repoConfig of configs) {
        // Goes on to the next config: of three branches picked in a repository, one may be there
        // already while two are new.
        if (!isNewPlace(target, resources, item, repoConfig)) continue
        if (target.mode === 'collect') target.collect.onAddWorktree(repoConfig)
        else run(addPlace(target.taskId, repoConfig), 'addFailed', name)
      }
    }
    // The composer only stages things, so the changes are handed over and no request is sent from
    // here.
    if (target.mode === 'collect') {
      clones.forEach(target.collect.onAddPendingClone)
      if (removed.size > 0) target.collect.onRemoveStaged([...removed])
      return
    }
    const { taskId } = target
    // Ids that are no longer among the resources drop out here.
    const leaving = resources.filter(({ id }) => removed.has(id))
    for (const resource of leaving) {
      if (resource.kind !== 'worktree') continue
      // Removed by `worktreeId`, whereas the picks hold the resource's own `id`; the two are not
      // interchangeable.
      run(removeWorktree({ taskId, worktreeId: resource.worktreeId }), 'removeFailed', resource.repo.name)
    }
    // Worktrees were each handled above. What is left goes in one call, and none is made for an
    // empty list.
    const others = leaving.filter(({ kind }) => kind !== 'worktree')
    if (others.length > 0) removeResources(others)
  }
}
