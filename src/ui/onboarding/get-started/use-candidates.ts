import { useQuery } from '@tanstack/react-query'
import type { OnboardingCandidate } from '#common/onboarding/candidates.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useKeptChoice } from './kept-choices.tsx'

const none: readonly OnboardingCandidate[] = []

interface Choice {
  /** Instead of where repositories are looked for by themselves. */
  folder: string | null
  /** What was ticked in the folders before. */
  kept: readonly OnboardingCandidate[]
  /** What the person has ticked or not, by path. */
  changes: ReadonlyMap<string, boolean>
}

const nothingChosen: Choice = { folder: null, kept: none, changes: new Map() }

/** The repositories to choose from, and those that are ticked. What was ticked stays while other folders are looked at. */
export function useCandidates() {
  const { app } = useBackendClient()
  const [{ folder, kept, changes }, choose] = useKeptChoice('repositories', nothingChosen)
  const listing = useQuery({
    queryKey: queryKeys.onboardingCandidates(folder),
    queryFn: () => app.listOnboardingRepoCandidates(folder === null ? {} : { folder }),
    staleTime: 0,
    gcTime: 0,
    retry: false,
    refetchOnWindowFocus: false,
  })
  const listed = listing.data?.candidates ?? none
  const rows = [...kept.filter(({ path }) => !listed.some((each) => each.path === path)), ...listed]
  const checked = rows.filter(({ path, preselected }) => changes.get(path) ?? preselected)
  return {
    listing,
    folder,
    rows,
    checked,
    check: (path: string, isChecked: boolean) =>
      choose((before) => ({ ...before, changes: new Map(before.changes).set(path, isChecked) })),
    lookIn: (next: string) => choose((before) => ({ ...before, kept: checked, folder: next })),
    /** After some were added. */
    reset: () => choose(({ folder: same }) => ({ ...nothingChosen, folder: same })),
  }
}
