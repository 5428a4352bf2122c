/*
 * Turns the start form's values into a launch in two ways. `useLaunchTask` starts an agent in a
 * task that already exists, while `usePrepareLaunch` only builds the request for a new task and
 * leaves the sending to its caller. Both resolve the typed folder through `placesOf` and
 * `placeAt`, which register it with the backend and refuse one that can't be used yet. Their
 * pending and failure states have the shape the start form expects.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { CodedError } from '#common/server/coded-error.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { createId } from '#ui/session/composer/attachments/composer-attachment.ts'
import { maybeShowNotificationIntro } from '#ui/shell/notifications/notification-intro.ts'
import { defaultBranchChoice } from '#ui/tasks/launch/links/pasted-repo.ts'
import type { PreparedLaunch } from '#ui/tasks/launch/use-start-launch.ts'
import type { StartValues } from '../form/start-form.tsx'

/** The task works in the folder as it is. It is asked about first, if nobody has trusted it yet. */
async function placeAt(app: BackendClient['app'], path: string): Promise<RepoConfig> {
  // Registers the path and tells what is there. Any kind other than a repository or a plain folder
  // ends the launch here.
  const added = await app.addLocationByPath(path)
  if (added.kind !== 'repo' && added.kind !== 'folder') throw new Error(`There is no folder at ${path}.`)
  const { id: repoId, path: repoPath, trusted } = added.kind === 'repo' ? added.repo : added.resource
  if (!trusted) {
    // Names the location by kind and id, so whatever handles `REPO_UNTRUSTED` knows which place to
    // ask about.
    const data = { locations: [{ kind: added.kind, id: repoId }] }
    throw new CodedError('REPO_UNTRUSTED', `${repoPath} is not trusted.`, { data })
  }
  // A plain folder is used directly. For a repository, a path that belongs to a worktree keeps
  // that worktree, and any other path means the main checkout.
  if (added.kind === 'folder') return { repoId, repoPath, strategy: 'direct' }
  return added.worktree
    ? { repoId, repoPath, strategy: 'existing-worktree', worktreeId: added.worktree.id }
    : { repoId, repoPath, strategy: 'main' }
}

/**
 * A typed folder wins over the given repositories. Without either the list is empty, and the task
 * has no place.
 */
const placesOf = async (app: BackendClient['app'], folder: string, repos: readonly RepoConfig[] = []) =>
  folder === '' ? [...repos] : [await placeAt(app, folder)]

/** Starts an agent in a task that has none. */
export function useLaunchTask() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const launch = useMutation({
    async mutationFn({ folder, ...input }: StartValues & { taskId: string }) {
      // Else an earlier launch would start a second agent once its sign-in is there.
      await app.cancelTaskSignInWait(input.taskId)
      return app.launchTask({
        ...input,
        repos: await placesOf(app, folder),
        startedFrom: { surface: 'launcher' },
      })
    },
    // A launch can succeed and still report errors, and each gets its own toast.
    onSuccess({ errors }) {
      for (const { error } of errors) toast.error({ title: t('start.place.failed'), message: error })
      void maybeShowNotificationIntro({ app }, queryClient)
    },
  })
  return {
    // Rejects on failure, and the same error is also kept in `failure` for the form to show.
    start: (values: StartValues, taskId: string) => launch.mutateAsync({ ...values, taskId }),
    isPending: launch.isPending,
    failure: launch.isError ? { error: launch.error, adapterId: launch.variables.adapterId } : undefined,
  }
}

/**
 * Counted in UTF-16 units, as `slice` does.
 */
const longestName = 80

/** Makes a launch of what the form holds, as far as its place can be used. */
export function usePrepareLaunch() {
  const { app } = useBackendClient()
  const prepare = useMutation({
    async mutationFn({
      folder,
      repos,
      links = [],
      pendingClones = [],
      ...launch
    }: StartValues & Pick<LauncherSeed, 'repos' | 'links' | 'pendingClones'>) {
      // Both stay in `launch` as well; here they serve the task's name and the retry.
      const { prompt, attachments } = launch
      const places = await placesOf(app, folder, repos)
      // A clone without a name gets an empty one, and each starts from the default branch choice.
      const clones = pendingClones.map(({ url, name = '' }) => ({ cloneUrl: url, name, config: defaultBranchChoice }))
      // The name is the prompt's first line: `Fix login` from `Fix login\nIt hangs`, or empty for
      // an empty prompt. The retry seed holds the resolved places, so a launcher opened from it
      // shows them as given instead of asking for a folder. Its attachments get new ids, apart
      // from those in the request.
      return {
        request: {
          taskId: createId(),
          launch: { ...launch, links, startedFrom: { surface: 'launcher' } },
          repos: places,
          pendingClones: clones,
          folders: [],
        },
        taskName: prompt.split('\n', 1)[0]!.slice(0, longestName),
        retry: {
          kind: 'launcher',
          seed: {
            prompt,
            repos: places,
            links,
            pendingClones: clones,
            attachments: attachments.map((attachment) => ({ ...attachment, id: createId() })),
          },
        },
      } satisfies PreparedLaunch
    },
  })
  return {
    prepare: prepare.mutateAsync,
    isPending: prepare.isPending,
    failure: prepare.isError ? { error: prepare.error, adapterId: prepare.variables.adapterId } : undefined,
  }
}

/** A launch that can be handed to another window. */
export type PreparedByForm = Awaited<ReturnType<ReturnType<typeof usePrepareLaunch>['prepare']>>
