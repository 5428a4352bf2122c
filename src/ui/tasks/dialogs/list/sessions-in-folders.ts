import { useMemo } from 'react'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import { useTaskSessions } from '#ui/session/data/roster.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'

/** How many sessions work in each folder of a task, by the id of the resource. */
export function useSessionsInFolders(taskId: string | undefined): ReadonlyMap<string, number> {
  const { data: sessions } = useTaskSessions(taskId)
  const { data: resources } = useTaskResources(taskId)
  return useMemo(() => {
    const counts = new Map<string, number>()
    for (const { worktreeId, process } of sessions ?? []) {
      const folderId = folderIdOfWorktreeId(worktreeId)
      const folder = resources?.find((each) => each.kind === 'folder' && each.resourceId === folderId)
      // A session that rests has no program that works there.
      if (folder && process) counts.set(folder.id, (counts.get(folder.id) ?? 0) + 1)
    }
    return counts
  }, [sessions, resources])
}
