/*
 * Finds out which repository and branch a pasted link needs, by reading the pull request and the
 * local repositories side by side and handing both to the resolver. The timed variant races that
 * read against a timer and the caller's abort signal, and clears a failed pull request read from
 * the cache so that a retry asks again. Repository state goes through the query cache, where
 * remotes are reused as long as they cover all known repositories.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { CatalogRemotes, RepoRecord } from '#common/repositories/catalog.ts'
import { isGitHostProvider } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { providerPullRequestQuery } from '#ui/providers/data/item-queries.ts'
import type { Paste, PasteRecord, PasteTarget } from '#ui/work/composer/paste-record.ts'
import { reposQuery } from '#ui/work/tasks/places.ts'
import { resolvePastedLaunchTarget, type LaunchRepoState } from '#ui/work/launch/pasted-repo.ts'

export interface LinkReadDeps extends Pick<BackendClient, 'app' | 'git' | 'provider'> {
  queryClient: QueryClient
}

/** A pasted link could not be read. The launch itself may go on. */
export class PastedLinkReadError extends Error {
  override readonly name = 'PastedLinkReadError'
  readonly paste: Paste

  constructor(paste: Paste, message: string, cause?: unknown) {
    super(message, { cause })
    this.paste = paste
  }
}

/** Answers nothing for an issue that asks for no place. */
export async function readPastedLink(
  { paste, strategy }: Pick<PasteRecord, 'paste' | 'strategy'>,
  deps: LinkReadDeps,
): Promise<PasteTarget | undefined> {
  // An issue, or a pull request without lookup data, starts no provider request. The undefined
  // value passes through Promise.all, and the target is resolved from the repositories alone.
  const lookup = paste.kind === 'pr' ? paste.lookup : undefined
  const reading = lookup && deps.queryClient.fetchQuery(providerPullRequestQuery(deps, lookup))
  const [row, state] = await Promise.all([reading, readLaunchRepoState(deps)])
  const target = resolvePastedLaunchTarget(paste, state, row?.pullRequest, strategy)
  // For an issue no target is a valid answer, but a pull request without one has no branch to
  // start from.
  if (!target && paste.kind === 'pr') {
    throw new PastedLinkReadError(paste, `The branch of the pull request ${paste.link.url} was not found.`)
  }
  return target
}

export async function readPastedLinkWithTimeout(
  record: Pick<PasteRecord, 'paste' | 'strategy'>,
  deps: LinkReadDeps,
  signal: AbortSignal | undefined,
  timeoutMs: number,
): Promise<PasteTarget | undefined> {
  const { paste } = record
  // This promise can only reject, so the race is won either by the read or by a timeout or
  // cancellation.
  const { promise: ended, reject } = Promise.withResolvers<never>()
  const stop = () => reject(new Error('Pasted link read cancelled'))
  let timedOut = false
  const timer = setTimeout(() => {
    timedOut = true
    reject(new PastedLinkReadError(paste, `${paste.link.url} could not be read in time.`))
  }, timeoutMs)
  signal?.addEventListener('abort', stop)
  // A signal that was aborted earlier fires no event for a new listener, so its state is checked
  // once by hand.
  if (signal?.aborted) stop()
  // Other failures are wrapped with their cause, so callers meet either this error type or the
  // plain cancellation error.
  const reading = readPastedLink(record, deps).catch((err: unknown) => {
    if (err instanceof PastedLinkReadError) throw err
    throw new PastedLinkReadError(paste, `${paste.link.url} could not be read.`, err)
  })
  // Whichever loses the race has nobody left to tell.
  reading.catch(() => {})
  try {
    return await Promise.race([ended, reading])
  } catch (err) {
    // A cancellation is a plain Error and skips this block, leaving the cached pull request as it
    // is.
    if (err instanceof PastedLinkReadError && paste.kind === 'pr' && paste.lookup) {
      const queryKey = queryKeys.providerPullRequest(paste.lookup)
      // After a timeout the request may still be in flight, and fetchQuery joins a running fetch,
      // so a retry would wait for the same one.
      if (timedOut) await cancelRead(deps.queryClient, queryKey)
      // Marks the row stale without fetching it now. Otherwise a retry could get the same cached
      // row, for instance one whose branch was not found.
      void deps.queryClient.invalidateQueries({ queryKey, exact: true, refetchType: 'none' })
    }
    throw err
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', stop)
  }
}

/**
 * The repositories of this machine with their remotes, by which links find theirs. Fails when nothing is known of them: a
 * repository that is there would be cloned once more.
 */
export async function readLaunchRepoState(deps: LinkReadDeps): Promise<LaunchRepoState> {
  const { app, provider, queryClient } = deps
  // A failed provider list counts as no connected provider, while a failed repository list rejects
  // the whole read.
  const [providers, repos] = await Promise.all([
    queryClient
      .ensureQueryData<ProviderSummary[]>({
        queryKey: queryKeys.providers(),
        queryFn: () => provider.listProviders(),
      })
      .catch(() => []),
    queryClient.ensureQueryData(reposQuery({ app })),
  ])
  const remotes = new Map((await waitForCatalogRemotes(deps, repos)).map((entry) => [entry.repoPath, entry.remotes]))
  return {
    repos: repos.map(({ id, path }) => ({ id, path, remotes: remotes.get(path) ?? [] })),
    reposLoading: false,
    hasCodeHostingProvider: providers.some(({ id, connected }) => connected && isGitHostProvider(id)),
  }
}

/** What is cached counts while it knows all of the repositories, and also without a newer answer. */
export async function waitForCatalogRemotes(
  { git, queryClient }: Pick<LinkReadDeps, 'git' | 'queryClient'>,
  repos: readonly Pick<RepoRecord, 'path'>[],
): Promise<readonly CatalogRemotes[]> {
  if (repos.length === 0) return []
  const queryKey = queryKeys.catalogRemotes()
  const read = () => queryClient.getQueryData<readonly CatalogRemotes[]>(queryKey)
  const known = read()
  // With /a cached and repositories /a and /b this is false, so the remotes are read again.
  const isComplete = known && repos.every(({ path }) => known.some(({ repoPath }) => repoPath === path))
  // A read that began before a repository was added would not know it either.
  if (known && !isComplete) await cancelRead(queryClient, queryKey)
  // Infinity makes fetchQuery answer from the cache unless the entry was invalidated, and 0 makes
  // it fetch.
  const query = { queryKey, queryFn: () => git.listCatalogRemotes(), staleTime: isComplete ? Infinity : 0 }
  // If the new read fails, even an incomplete cached list is used. The error goes on only when
  // there is nothing cached.
  return queryClient.fetchQuery<readonly CatalogRemotes[]>(query).catch((err: unknown) => read() ?? Promise.reject(err))
}
