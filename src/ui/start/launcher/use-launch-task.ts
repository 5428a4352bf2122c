import { useMutation, useQueryClient } from '@tanstack/react-query'
import { CodedError } from '#common/server/coded-error.ts'
import type { LaunchTaskInput } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { maybeShowNotificationIntro } from '#ui/shell/notifications/notification-intro.ts'
import type { StartValues } from '../form/start-form.tsx'

/** The task works in the folder as it is. It is asked about first, if nobody has trusted it yet. */
async function placeAt(app: BackendClient['app'], path: string): Promise<RepoConfig> {
  const added = await app.addLocationByPath(path)
  if (added.kind !== 'repo' && added.kind !== 'folder') throw new Error(`There is no folder at ${path}.`)
  const { id: repoId, path: repoPath, trusted } = added.kind === 'repo' ? added.repo : added.resource
  if (!trusted) {
    const data = { locations: [{ kind: added.kind, id: repoId }] }
    throw new CodedError('REPO_UNTRUSTED', `${repoPath} is not trusted.`, { data })
  }
  if (added.kind === 'folder') return { repoId, repoPath, strategy: 'direct' }
  return added.worktree
    ? { repoId, repoPath, strategy: 'existing-worktree', worktreeId: added.worktree.id }
    : { repoId, repoPath, strategy: 'main' }
}

type Target = Partial<Pick<LaunchTaskInput, 'taskId' | 'repos' | 'links'>>

/** Launches a new task, or starts an agent in one that has none. */
export function useLaunchTask() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const launch = useMutation({
    async mutationFn({ folder, repos = [], ...input }: StartValues & Target) {
      // Else an earlier launch would start a second agent once its sign-in is there.
      if (input.taskId) await app.cancelTaskSignInWait(input.taskId)
      const places = folder === '' ? repos : [await placeAt(app, folder)]
      return app.launchTask({ ...input, repos: places, startedFrom: { surface: 'launcher' } })
    },
    async onSuccess({ errors }) {
      for (const { error } of errors) toast.error({ title: t('start.place.failed'), message: error })
      void maybeShowNotificationIntro({ app }, queryClient)
      await queryClient.invalidateQueries({ queryKey: queryKeys.tasks(), exact: true })
    },
  })
  return {
    start: (values: StartValues, target: Target) => launch.mutateAsync({ ...values, ...target }),
    isPending: launch.isPending,
    failure: launch.isError ? { error: launch.error, adapterId: launch.variables.adapterId } : undefined,
  }
}
