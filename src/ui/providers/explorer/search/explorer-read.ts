import { issueIdentity, pullRequestIdentityKey } from '#common/providers/addresses/link-keys.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { PageAnswer, SearchOutcome } from '#common/providers/read-answers.ts'
import type { ExplorerCandidate } from '../candidate.ts'
import { candidateFromIssue, candidateFromPullRequest } from '../candidate-rows.ts'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'

/** A page as it concerns the panel: what came with the rows. */
export type ReadPage = Omit<PageAnswer, 'page'> & SearchOutcome

/** Issues or pull requests, from whichever list or search. */
export interface ExplorerRead {
  candidates: readonly ExplorerCandidate[]
  pages: readonly ReadPage[]
  /** The first rows are still to come. */
  isLoading: boolean
  isFailed: boolean
  isFetching: boolean
  hasMore: boolean
  readMore: () => void
  readAgain: () => void
}

interface Result<Data> {
  data: Data | undefined
  isError: boolean
  isFetching: boolean
  isLoading: boolean
  refetch: () => Promise<unknown>
  hasNextPage?: boolean
  fetchNextPage?: (options: { cancelRefetch: boolean }) => Promise<unknown>
}

type RowPage = ReadPage & ({ issues: ProviderIssueRow[] } | { pullRequests: ProviderPullRequestRow[] })

const identityOf = ({ key, preview, url }: ExplorerCandidate): string =>
  preview.type === 'pr'
    ? pullRequestIdentityKey(preview.item.providerId, preview.item.pullRequest)
    : (issueIdentity(url, preview.item.providerId) ?? key)

/** Keeps the first of each item: pages shift while they are read, and several searches can find the same one. */
export const withoutRepeatedItems = (candidates: readonly ExplorerCandidate[]): ExplorerCandidate[] => {
  const known = new Set<string>()
  return candidates.filter((candidate) => {
    const identity = identityOf(candidate)
    const isNew = !known.has(identity)
    known.add(identity)
    return isNew
  })
}

const candidatesOf = (page: RowPage): ExplorerCandidate[] =>
  'issues' in page ? page.issues.map(candidateFromIssue) : page.pullRequests.map(candidateFromPullRequest)

/** The pages of a list or a search as one. */
export function toExplorerRead<Page extends RowPage>(result: Result<{ pages: readonly Page[] } | Page>): ExplorerRead {
  const { data, fetchNextPage, hasNextPage = false, isError, isFetching, isLoading, refetch } = result
  const pages: readonly Page[] = data === undefined ? [] : 'pages' in data ? data.pages : [data]
  return {
    candidates: withoutRepeatedItems(pages.flatMap(candidatesOf)),
    pages,
    isLoading: isLoading && pages.length === 0,
    isFailed: isError,
    isFetching,
    hasMore: hasNextPage,
    readMore: () => void fetchNextPage?.({ cancelRefetch: false }),
    readAgain: () => void refetch(),
  }
}

export const ofProvider = (providerId: ProviderId) => (candidate: ExplorerCandidate) =>
  candidate.preview.item.providerId === providerId
