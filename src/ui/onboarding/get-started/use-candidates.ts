import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { OnboardingCandidate } from '#common/onboarding/candidates.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

const none: readonly OnboardingCandidate[] = []

/** The repositories to choose from, and those that are ticked. What was ticked stays while other folders are looked at. */
export function useCandidates() {
  const { app } = useBackendClient()
  const [folder, setFolder] = useState<string | null>(null)
  const [kept, setKept] = useState(none)
  const [changes, setChanges] = useState<ReadonlyMap<string, boolean>>(new Map())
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
    check: (path: string, isChecked: boolean) => setChanges((before) => new Map(before).set(path, isChecked)),
    /** Instead of where repositories are looked for by themselves. */
    lookIn(this: void, next: string) {
      setKept(checked)
      setFolder(next)
    },
    /** After some were added. */
    reset(this: void) {
      setKept(none)
      setChanges(new Map())
      return listing.refetch()
    },
  }
}
