/*
 * Shows one warning for a launch that created its task but failed in some places. It gathers the
 * failed ids from the errors, looks up a name for each, and offers to trust the locations that are
 * recorded as untrusted. Repositories come from the cache or the back end, folders from the cache
 * alone.
 */
import type { UntrustedLocation } from '#common/git/error-codes.ts'
import type { FsResourceRecord, RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { LaunchTaskResult } from '#common/tasks/launch.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { ComposerLaunchRequest } from './composer-launch-request.ts'
import type { LaunchDeps } from '#ui/work/launch/launch-deps.ts'

export const joinNames = (translate: Translator, names: readonly string[]): string =>
  new Intl.ListFormat(translate.locale, { type: 'conjunction' }).format(names)

/** The task is there, but some of its places could not be prepared. */
export async function notifyPartialLaunch(
  { app, queryClient, toast, translate }: LaunchDeps,
  { folders }: Pick<ComposerLaunchRequest, 'folders'>,
  { errors }: Pick<LaunchTaskResult, 'errors'>,
  clonedRecords: readonly RepoRecord[],
): Promise<void> {
  const cached = queryClient.getQueryData<readonly RepoRecord[]>(queryKeys.repos())
  const known = cached ?? (await app.getRepos().catch(() => []))
  // Cloned records come last, so they win over a known one with the same id and are found even
  // when the cached list is older than the clone.
  const repos = new Map([...known, ...clonedRecords].map((repo) => [repo.id, repo]))
  const resources = queryClient.getQueryData<readonly FsResourceRecord[]>(queryKeys.fsResources()) ?? []
  const names = repoDisplayNames([...repos.values()])
  const failedIds = [...new Set(errors.map(({ repoId }) => repoId))]
  const folderOf = (id: string) => folders.find(({ resourceId }) => resourceId === id)
  // An id without a repository name falls back to its folder's name, then to the id itself. Two
  // failed places with the same name are shown once.
  const shownNames = new Set(failedIds.map((id) => names.get(id) ?? folderOf(id)?.name ?? id))

  // Only an explicit false counts. A location whose record isn't found is named in the message but
  // not offered for trust.
  const untrusted: UntrustedLocation[] = [
    ...failedIds.filter((id) => repos.get(id)?.trusted === false).map((id) => ({ kind: 'repo' as const, id })),
    ...failedIds
      .filter((id) => folderOf(id) && resources.find((resource) => resource.id === id)?.trusted === false)
      .map((id) => ({ kind: 'folder' as const, id })),
  ]
  // Tells by its result whether trusting worked. A failure is shown here and does not reject, and
  // the launch is not started again.
  async function trust(): Promise<boolean> {
    try {
      await app.trustLocations(untrusted)
      return true
    } catch (err) {
      toast.error({ title: translate('repo.trust.failed'), cause: err })
      return false
    }
  }
  toast.warning({
    title: translate('taskComposer.partialLaunchTitle'),
    message: translate('taskComposer.partialLaunchMessage', { repos: joinNames(translate, [...shownNames]) }),
    items: [...new Set(errors.map(({ error }) => error))].map((primary) => ({ primary })),
    ...(untrusted.length > 0 && {
      actions: [{ label: translate('repo.trust.action'), effect: 'in-place', onClick: trust }],
    }),
  })
}
