import { useMemo } from 'react'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { folderWorktreeId } from '#common/terminal/calls.ts'
import { baseName } from '#common/text/base-name.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'

/** A folder in which a new session of a task can work. */
export interface SessionPlaceRow {
  key: string
  name: string
  sub?: string
  isFolder: boolean
  worktreeId: string
  worktreePath: string
  repoId: string
  /** The folder no longer exists. */
  gone: boolean
}

/** Whether a removed worktree can be made again, for which its repository has to exist. */
const canReturn = (repoId: string, repoNames: ReadonlyMap<string, string>) => repoNames.has(repoId)

export function sessionPlaceRows(
  resources: readonly TaskResourceRecord[],
  repoNames: ReadonlyMap<string, string>,
): SessionPlaceRow[] {
  return resources.flatMap((resource): SessionPlaceRow[] => {
    if (resource.kind === 'worktree' && resource.path !== null) {
      const { id: key, worktreeId, path, base, repo, goneAt } = resource
      const gone = goneAt !== null
      if (gone && !canReturn(repo.id, repoNames)) return []
      const sub = [repoNames.get(repo.id) ?? repo.name, base].filter(Boolean).join(' · ')
      return [
        { key, name: baseName(path), sub, isFolder: false, worktreeId, worktreePath: path, repoId: repo.id, gone },
      ]
    }
    if (resource.kind === 'folder' && resource.bindingState === 'live') {
      const { id: key, resourceId, name, path, onDisk } = resource
      const worktreeId = folderWorktreeId(resourceId)
      return [{ key, name, isFolder: true, worktreeId, worktreePath: path, repoId: resourceId, gone: !onDisk }]
    }
    return []
  })
}

export function useSessionPlaces(taskId: string) {
  const t = useTranslation()
  const { data: resources } = useTaskResources(taskId)
  const { data: repositories } = useRepositoryList()
  const folderPath = useTask(taskId).data?.folderPath
  return useMemo(() => {
    const repos = repositories ?? []
    const rows = sessionPlaceRows(resources ?? [], repoDisplayNames(repos))
    const spansTask = rows.length > 0
    const taskFolder: SessionPlaceRow = {
      key: 'task-folder',
      name: t(spansTask ? 'taskDetail.session.global' : 'taskDetail.session.taskFolder'),
      sub: t(spansTask ? 'taskDetail.session.taskFolderSub' : 'taskDetail.session.taskFolderAloneSub'),
      isFolder: true,
      worktreeId: '',
      worktreePath: folderPath ?? '',
      repoId: '',
      gone: false,
    }
    return {
      workdirs: folderPath ? [...rows, taskFolder] : rows,
      repositories: repos,
      /** The repositories in which a worktree can be made: only those in which Orvane may run git. */
      newWorktreeRepos: repos.filter(({ trusted }) => trusted),
      /** False until both lists are read: without the repositories, a draft's chosen one would seem to be gone. */
      ready: resources !== undefined && repositories !== undefined,
    }
  }, [resources, repositories, folderPath, t])
}
