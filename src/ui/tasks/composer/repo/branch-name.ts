import { skipToken, useQuery } from '@tanstack/react-query'
import { cleanBranchName } from '#common/git/clean-branch-name.ts'
import { findBranchInWayOfPrefix } from '#common/repositories/branch-prefix.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { useBranchPrefix } from '#ui/changes/data/worktree-places.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useDebouncedValue } from '#ui/foundation/helpers/use-debounced-value.ts'

export interface BranchNameFacts {
  edited: string
  /** A name is being thought of. */
  fetching: boolean
  suggestion: string | undefined
  placeholder: string | undefined
  /** The branch that is in the way of the person's prefix. */
  prefixDroppedFor?: string | undefined
}

export type BranchNameState =
  | { kind: 'edited' | 'placeholder'; value: string }
  | { kind: 'generating'; value: string | undefined; fromSuggestion: boolean; prefixDroppedFor: string | null }
  | { kind: 'suggested'; value: string; prefixDroppedFor: string | null }
  | { kind: 'provisional' }

/** What the field for a new branch's name shows. */
export function branchNameState(facts: BranchNameFacts): BranchNameState {
  const { fetching, placeholder, prefixDroppedFor = null, suggestion } = facts
  const edited = cleanBranchName(facts.edited)
  if (edited) return { kind: 'edited', value: edited }
  if (fetching) {
    const fromSuggestion = suggestion !== undefined
    return {
      kind: 'generating',
      value: suggestion ?? placeholder,
      fromSuggestion,
      prefixDroppedFor: fromSuggestion ? prefixDroppedFor : null,
    }
  }
  if (suggestion) return { kind: 'suggested', value: suggestion, prefixDroppedFor }
  return placeholder ? { kind: 'placeholder', value: placeholder } : { kind: 'provisional' }
}

/** Long enough that nobody is asked for a name with every word. */
const promptPauseMs = 1500

interface Suggestion {
  repoId: string
  /** What the branch is for. */
  prompt: string
  identifier?: string | undefined
  enabled: boolean
}

/** A name that a model gives the branch. Without a model there is none, and nothing waits for it. */
export function useBranchNameSuggestion({ repoId, prompt, identifier, enabled }: Suggestion) {
  const { app } = useBackendClient()
  const asked = useDebouncedValue(prompt.trim(), promptPauseMs)
  const { data, isFetching } = useQuery({
    queryKey: queryKeys.branchNameSuggestion(repoId, asked),
    queryFn:
      enabled && asked !== ''
        ? ({ signal }) =>
            withAbortSignal(app, { signal }).suggestBranchName({
              prompt: asked,
              repoId,
              ...(identifier && { identifier }),
            })
        : skipToken,
    staleTime: Infinity,
    retry: false,
  })
  return { suggestion: data ?? undefined, fetching: isFetching }
}

/** The branch because of which the repository's new ones go without the person's prefix. */
export function usePrefixDroppedFor(
  repo: Pick<RepoRecord, 'branchPrefix'> | undefined,
  branchNames: readonly string[],
): string | undefined {
  const prefix = useBranchPrefix(repo)
  return prefix ? findBranchInWayOfPrefix(branchNames, prefix) : undefined
}
