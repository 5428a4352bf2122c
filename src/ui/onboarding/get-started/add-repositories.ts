import type {
  CompleteOnboardingInput,
  OnboardingAddResult,
  OnboardingCandidate,
} from '#common/onboarding/candidates.ts'
import { trustedFolderRefusal } from '#common/repositories/trust-rules.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate as t } from '#ui/foundation/settings/locale.tsx'

type App = BackendClient['app']

/** Without a kind, a place that no listing knows is trusted. */
export const picksOf = (checked: readonly OnboardingCandidate[], isTrusted: boolean): CompleteOnboardingInput['add'] =>
  checked.map(({ path, kind }) => (isTrusted ? { path } : { path, kind }))

/** What the person asked for and didn't get. What is there already is no loss. */
export const countNotAdded = ({ skipped }: OnboardingAddResult): number =>
  skipped.filter(({ reason }) => reason !== 'alreadyAdded').length

/** Trusts what was just added, and the folder where the next ones will be. A failure is told, and holds nobody up. */
export async function trustOnboardingAdditions(
  app: App,
  { addedRepoIds, addedFolderIds }: OnboardingAddResult,
  folder: string | undefined,
): Promise<void> {
  const locations = [
    ...addedRepoIds.map((id) => ({ kind: 'repo' as const, id })),
    ...addedFolderIds.map((id) => ({ kind: 'folder' as const, id })),
  ]
  const trustAll = async () => {
    if (locations.length > 0) await app.trustLocations(locations)
  }
  const trustFolder = async () => {
    if (folder !== undefined) await app.addTrustedFolder(folder)
  }
  await Promise.all([
    trustAll().catch((cause: Error) => void toast.error({ title: t('repo.trust.failed'), cause })),
    trustFolder().catch((cause: Error) => {
      if (trustedFolderRefusal(cause)) return
      toast.error({ title: t('repo.trustedFolders.addFailed', { folder: folder ?? '' }), cause })
    }),
  ])
}

/** The newest of them, which is where the first task begins. */
export async function findNewest(app: App, checked: readonly OnboardingCandidate[]): Promise<string | undefined> {
  const repos = await app.getRepos()
  const byAge = checked.toSorted((one, other) => (other.lastActiveAt ?? 0) - (one.lastActiveAt ?? 0))
  return byAge.flatMap(({ path }) => repos.find((repo) => repo.path === path)?.id ?? []).at(0)
}
