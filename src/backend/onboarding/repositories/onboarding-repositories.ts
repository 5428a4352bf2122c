/*
 * Builds the onboarding operations around one shared map of folder listings. Listing a chosen
 * folder stores its result, completing hands that map on so the listing can be recalled, and a
 * completed run empties it. The preselected import goes through the same listing function but
 * names no folder, so it leaves the map alone.
 */
import type { CompleteOnboardingInput, KeyedRepoMerge, OnboardingCandidates } from '#common/onboarding/candidates.ts'
import { settings } from '#contract/settings/values.ts'
import { findCheckout } from '#backend/repos/catalog/checkout-files.ts'
import type { RepoRegistry } from '#backend/repos/catalog/registry.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { completeOnboardingRepos, importOnboardingRepos } from './add-locations.ts'
import { listOnboardingCandidates, type OnboardingListing } from './candidates.ts'
import { rememberKeyedRepoUse } from './keyed-repo-use.ts'
import type { OnboardingContext } from './onboarding-context.ts'

interface Neighbours {
  settingsWriter: SettingsWriter
  importDiscoveredRepos: RepoRegistry['importDiscoveredRepos']
}

/** Offers a newcomer their repositories, and adds those that they pick. */
export function createOnboardingRepositories(
  context: OnboardingContext,
  { settingsWriter, importDiscoveredRepos }: Neighbours,
) {
  const listings = new Map<string, OnboardingListing>()

  async function listCandidates({ folder }: { folder?: string | undefined } = {}): Promise<OnboardingCandidates> {
    const listing = await listOnboardingCandidates(context, { folder })
    // Keyed by location key, as is the lookup in `complete`; the two must stay alike or a stored
    // listing is not found again. A listing without a folder is not stored.
    if (folder !== undefined) listings.set(locationKey(folder), listing)
    return listing
  }

  return {
    listCandidates,

    async complete(this: void, input: CompleteOnboardingInput) {
      const { folder, saveFolder } = input
      const result = await completeOnboardingRepos(
        {
          ...context,
          importDiscoveredRepos,
          listCandidates,
          recallListing: (asked) => listings.get(locationKey(asked)),
          resolveRepoRoot: async (path) => (await findCheckout(path))?.repoRoot,
        },
        input,
      )
      // Runs after the repositories were added, so a failure there leaves both the setting and the
      // listings as they were.
      if (saveFolder && folder !== undefined) {
        settingsWriter.set(settings['defaults.repositories-root'].key, JSON.stringify(folder))
      }
      listings.clear()
      return result
    },

    importPreselected: () =>
      importOnboardingRepos({
        ...context,
        importDiscoveredRepos,
        // Narrows the candidates to the preselected ones and passes `existingUser` through
        // unchanged.
        async listPreselected() {
          const { candidates, existingUser } = await listCandidates()
          return { candidates: candidates.filter(({ preselected }) => preselected), existingUser }
        },
      }),

    rememberTrackerProjectRepos(this: void, merges: readonly KeyedRepoMerge[]): void {
      settingsWriter.update(
        (db) => rememberKeyedRepoUse(db, merges, new Date(context.now()).toISOString()),
        (hasWritten) => hasWritten,
      )
    },
  }
}
