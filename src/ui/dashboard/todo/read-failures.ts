/*
 * Works out which connected providers could not be read for the to-do list and whether earlier
 * rows still stand in for them. The shared read health is first turned into at most one failure
 * per provider; the warnings of a listing of whole repositories are then merged over those, as the
 * second step needs the first one's result. The hook runs both steps in memos and hands back both
 * lists, so a caller can tell the general state from what concerns the listing. Whether everything
 * has failed is judged by the health alone.
 */
import { useMemo } from 'react'
import { combineFailureKinds, failureKindOf } from '#common/providers/coverage/read-failures.ts'
import { hasIssues, isGitHostProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { IssuePage, PullRequestPage } from '#common/providers/read-answers.ts'
import type { FeedState, ReadFailureKind, SignInState, TodoReadHealth } from '#common/providers/read-health.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { useTodoReadHealth } from '#ui/providers/data/todo-read-health.ts'

type Feed = 'issues' | 'pullRequests'
const feeds: readonly Feed[] = ['issues', 'pullRequests']

/** A connected provider whose issues or pull requests could not be read. */
export interface ProviderReadFailure {
  providerId: ProviderId
  name: string
  kind: ReadFailureKind
  /**
   * Holds just the feeds that the health reports as failed. It is empty when the failure is known
   * from a repository listing alone.
   */
  feeds: Partial<Record<Feed, ReadFailureKind>>
  /** Whether the refused sign-in is being tried again; only for `auth`. */
  pending?: SignInState
  /** Rows of an earlier read are still shown. */
  rowsKept: boolean
}

type Provider = Pick<ProviderSummary, 'id' | 'name'>
type Health = Pick<TodoReadHealth, Feed | 'signIn'>

/**
 * Gives an object to spread, so that `pending` is absent, not undefined, for other kinds of
 * failure or an unknown sign-in state.
 */
const withSignIn = (kind: ReadFailureKind, state: SignInState | undefined) =>
  kind === 'auth' && state !== undefined ? { pending: state } : {}

export function providerFailuresFromHealth(
  connected: readonly Provider[],
  health: Health | undefined,
): ProviderReadFailure[] {
  // While the health has not arrived nothing counts as failed, so an empty result is no proof that
  // the reads went well.
  if (!health) return []
  return connected.flatMap(({ id: providerId, name }) => {
    // A feed without an entry for the provider becomes `{}`, which has neither a failure nor kept
    // rows. A provider that serves no issues thus adds nothing here.
    const states = feeds.map((feed): [Feed, FeedState] => [feed, health[feed][providerId] ?? {}])
    const kind = combineFailureKinds(states.map(([, { failure }]) => failure))
    if (!kind) return []
    return {
      providerId,
      name,
      kind,
      feeds: Object.fromEntries(states.flatMap(([feed, { failure }]) => (failure ? [[feed, failure]] : []))),
      ...withSignIn(kind, health.signIn[providerId]),
      rowsKept: states.some(([, { keptRows }]) => keptRows === true),
    }
  })
}

/** What a listing of whole repositories has answered. */
export interface RepositoryRead {
  pullRequests?: Pick<PullRequestPage, 'pullRequests' | 'warnings'> | undefined
  issues?: Pick<IssuePage, 'issues' | 'warnings'> | undefined
}

export function withRepositoryReadFailures(
  failures: readonly ProviderReadFailure[],
  repo: RepositoryRead | undefined,
  connected: readonly Provider[],
  health: Health | undefined,
): readonly ProviderReadFailure[] {
  if (!repo?.pullRequests && !repo?.issues) return failures
  // Tells whether the listing has added anything. If not, the very array that came in is returned,
  // so that memos depending on it don't run again.
  let hasOwn = false
  const merged = connected.flatMap(({ id: providerId, name }) => {
    const known = failures.find((failure) => failure.providerId === providerId)
    // Takes an answer into account just for providers that serve that feed, as one answer holds
    // the rows and warnings of several providers together.
    const answers = [
      ...(repo.pullRequests && isGitHostProvider(providerId)
        ? [{ warnings: repo.pullRequests.warnings, rows: repo.pullRequests.pullRequests }]
        : []),
      ...(repo.issues && hasIssues(providerId) ? [{ warnings: repo.issues.warnings, rows: repo.issues.issues }] : []),
    ]
    const own = combineFailureKinds(
      answers.map(({ warnings }) => failureKindOf(warnings.filter((warning) => warning.providerId === providerId))),
    )
    if (!own) return known ?? []
    hasOwn = true
    // `own` is set at this point, so there is at least one kind to combine and the assertion
    // holds. The result may be `auth` through the listing alone; the sign-in state then comes from
    // the health, because `known` has none.
    const kind = combineFailureKinds([own, known?.kind])!
    const hasCarried = answers.some(({ rows }) => rows.some((row) => row.carried && row.providerId === providerId))
    return {
      providerId,
      name,
      kind,
      feeds: known?.feeds ?? {},
      ...withSignIn(kind, known?.pending ?? health?.signIn[providerId]),
      rowsKept: known?.rowsKept === true || hasCarried,
    }
  })
  return hasOwn ? merged : failures
}

/** Whether nothing at all could be read: each provider has failed, with all that it serves. */
const hasEveryProviderFailed = (connected: readonly Provider[], health: Health | undefined): boolean =>
  health !== undefined &&
  connected.length > 0 &&
  connected.every(({ id }) => {
    const served = feeds.filter((feed) => (feed === 'issues' ? hasIssues(id) : isGitHostProvider(id)))
    // Feeds that the health has no entry for are dropped, and the length check below keeps an
    // empty list from passing `every`.
    const read = served.flatMap((feed) => health[feed][id] ?? [])
    // A missing failure is read as `incomplete`, so a good read and a partial one both count as
    // something read. With issues at `auth` and pull requests at `{}` the provider has not failed
    // as a whole; with both at `auth` it has.
    return read.length > 0 && read.every(({ failure = 'incomplete' }) => failure !== 'incomplete')
  })

/**
 * One shared array, since a new `[]` on each render would make the memos below run every time.
 */
const noProviders: readonly ProviderSummary[] = []

export function useProviderReadFailures(repo: RepositoryRead | undefined, enabled = true) {
  const { data: providers = noProviders } = useProvidersQuery()
  const { data: health } = useTodoReadHealth(enabled)
  const connected = useMemo(() => providers.filter((provider) => provider.connected), [providers])
  const failures = useMemo(() => providerFailuresFromHealth(connected, health), [connected, health])
  // The memo depends on the two answers and not on the object around them, which a caller may
  // build anew on each render.
  const { pullRequests, issues } = repo ?? {}
  const shownFailures = useMemo(
    () => withRepositoryReadFailures(failures, { pullRequests, issues }, connected, health),
    [failures, pullRequests, issues, connected, health],
  )
  return { health, failures, shownFailures, everyProviderFailed: hasEveryProviderFailed(connected, health) }
}
