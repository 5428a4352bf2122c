import { useQueryClient } from '@tanstack/react-query'
import { parentPath } from '#ui/components/directory-picker/picker-paths.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { taskResourcesQuery } from '../tasks/task-resources.ts'

/** The folder in which the person last chose a file; forgotten with the page. */
const lastFolder = createPageValue<string | undefined>(undefined)

export const rememberChosenFile = (path: string): void => lastFolder.set(parentPath(path))

/**
 * Answers where a file dialog begins: in the task's worktree, or else in the last chosen folder. Undefined means the
 * home folder.
 */
export function useStartFolderResolver(taskId: string | undefined): () => Promise<string | undefined> {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  return async () => {
    // A person can choose a file all the same when the task's resources can't be read.
    const resources = taskId
      ? await queryClient.ensureQueryData(taskResourcesQuery(client, taskId)).catch(() => undefined)
      : undefined
    const worktree = resources?.find((resource) => resource.kind === 'worktree' && resource.path !== null)
    return (worktree?.kind === 'worktree' && worktree.path) || lastFolder.read()
  }
}
