/*
 * Binds the graph functions to one provider context and offers them as a single object. Sessions,
 * baselines and searches are implemented elsewhere; calls are passed on with the context put in
 * front. A new search and a continued one run through the same core and differ only in the results
 * they start from.
 */
import type { SubProviderContext } from '../context.ts'
import { getCurrentRefTips, getShallowBoundary } from './baseline.ts'
import type { GraphSearch } from './search-arguments.ts'
import { countSearchResults, searchGraphCore, type GraphSearchOptions, type GraphSearchResult } from './search.ts'
import { openGraphSession, type GraphSession, type GraphSessionOptions } from './session.ts'

/**
 * The last value yielded is the one to hand to `continueSearchGraph`.
 */
type SearchPages = AsyncGenerator<GraphSearchResult, void>

/** The history of all refs as rows, and searching it. */
export interface GraphGitSubProvider {
  /** With its first page loaded. @uncalled */
  openGraphSession(repoPath: string, options?: GraphSessionOptions, signal?: AbortSignal): Promise<GraphSession>
  /** From full ref to the object that it finally points to. @uncalled */
  getCurrentRefTips(repoPath: string, signal?: AbortSignal): Promise<Map<string, string>>
  /**
   * Empty for a full repository, undefined where the boundary could not be read; a cancellation is
   * thrown.
   */
  getShallowBoundary(repoPath: string, signal?: AbortSignal): Promise<string | undefined>
  /** @uncalled */
  isFastForward(repoPath: string, from: string, to: string, signal?: AbortSignal): Promise<boolean>
  /** @uncalled */
  countSearchResults(
    repoPath: string,
    search: GraphSearch,
    options?: { maxCount?: number },
    signal?: AbortSignal,
  ): Promise<number>
  /** @uncalled */
  searchGraph(repoPath: string, search: GraphSearch, options?: GraphSearchOptions, signal?: AbortSignal): SearchPages
  /** @uncalled */
  continueSearchGraph(
    repoPath: string,
    earlier: GraphSearchResult,
    options?: GraphSearchOptions,
    signal?: AbortSignal,
  ): SearchPages
}

export function createGraphSubProvider(context: SubProviderContext): GraphGitSubProvider {
  return {
    openGraphSession: (...args) => openGraphSession(context, ...args),
    getCurrentRefTips: (...args) => getCurrentRefTips(context, ...args),
    getShallowBoundary: (...args) => getShallowBoundary(context, ...args),
    // Moving `from` to `to` is a fast-forward exactly when `from` is an ancestor of `to`, so the
    // arguments fit in the same order.
    isFastForward: (...args) => context.provider.commits.isAncestorOf(...args),
    countSearchResults: (...args) => countSearchResults(context, ...args),
    // Starts from an empty result; continuing passes the earlier one, which carries its own
    // `search`.
    searchGraph: (repoPath, search, ...rest) =>
      searchGraphCore(context, repoPath, { search, results: new Map() }, ...rest),
    continueSearchGraph: (...args) => searchGraphCore(context, ...args),
  }
}
