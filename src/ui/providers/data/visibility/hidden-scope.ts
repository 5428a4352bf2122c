/*
 * Takes what the person hides out of query results before components see them. `useHiddenScope`
 * reads the hidden scopes and, where projects are hidden, the project catalogues, and makes one
 * matcher of them. `applyHiddenScope` then returns the result filtered, or as loading or failed
 * while the matcher can't judge it. The last matcher and the filtered lists are kept at module
 * level and compared by identity, so inputs must keep their identity for as long as they are
 * unchanged.
 */
import { useQueries, useQuery, useQueryClient, type UseQueryResult } from '@tanstack/react-query'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { ProviderProject } from '#common/providers/read-answers.ts'
import type { ReadCoverage } from '#common/providers/coverage/read-coverage.ts'
import type { ProviderIssueRow } from '#common/providers/rows.ts'
import type { KnownProject } from '#common/providers/visibility/issue-projects.ts'
import {
  createVisibilityMatcher,
  type HiddenScopes,
  type VisibilityMatcher,
} from '#common/providers/visibility/visibility-matcher.ts'
import type { VisibilityScope } from '#common/providers/visibility/visibility-scope.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { providerProjectsQuery } from '../lists/projects-query.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import type { HiddenFilter } from './list-filters.ts'
import { providerVisibilityQuery } from './visibility-query.ts'

interface Failure {
  error: Error
  refetch: () => Promise<unknown>
}

/** What the person hides, as far as it is known. */
export interface HiddenScope {
  matcher: VisibilityMatcher
  known: boolean
  /** The known projects, with which issues can be judged that name theirs in another way than the scope. */
  projects: readonly KnownProject[]
  /**
   * Comes from `isLoading`, as a disabled query stays pending and would hold the lists back for
   * good.
   */
  projectsPending: boolean
  failure: Failure | undefined
  /**
   * Counts only for lists with an issue that needs the projects; other lists are shown despite it.
   */
  projectsFailure: Failure | undefined
}

/**
 * These constants stand in for absent data with the same object on each render. A new literal
 * would not equal the last one in `matcherFor` and would cost a new matcher each time.
 */
const noScopes: HiddenScopes = {}
const noProjects: readonly ProviderProject[] = []
const noProviders: readonly ProviderSummary[] = []
const cataloguedProviders = ['azure', 'azureDevopsServer'] as const satisfies ProviderId[]

/**
 * Looks at the provider's own lists and at those of its installations. Without a scope the answer
 * is false, so no catalogue is read.
 */
const hidesProjects = (scope: VisibilityScope | undefined) =>
  [scope, ...Object.values(scope?.installations ?? {})].some((lists) => lists && lists.projects.length > 0)

interface MatcherInputs {
  hidden: HiddenScopes
  catalogues: readonly (readonly ProviderProject[])[]
  /** With their connections. */
  providers: string
}

/**
 * Holds one matcher for the whole window. Callers with different inputs would keep replacing it,
 * and with it the use of `filteredLists`.
 */
let lastMatcher: (MatcherInputs & { matcher: VisibilityMatcher; projects: readonly KnownProject[] }) | undefined

/** All lists of a page ask the same matcher. */
function matcherFor(
  hidden: HiddenScopes,
  catalogues: readonly (readonly ProviderProject[])[],
  summaries: readonly ProviderSummary[],
) {
  // The summaries are compared by content and only by id and connections, so a change to another
  // field keeps the matcher.
  const providers = JSON.stringify(summaries.map(({ id, connections }) => [id, connections]))
  // The first comparison fails when there is no last matcher, which guards the ones after it. The
  // lengths need no check, as the only caller passes one catalogue for each of
  // `cataloguedProviders`.
  const isSame =
    lastMatcher?.hidden === hidden &&
    lastMatcher.providers === providers &&
    lastMatcher.catalogues.every((catalogue, index) => catalogue === catalogues[index])
  if (!lastMatcher || !isSame) {
    const projects = catalogues.flat()
    const matcher = createVisibilityMatcher(hidden, projects, summaries)
    lastMatcher = { hidden, catalogues, providers, matcher, projects }
  }
  return lastMatcher
}

export function useHiddenScope(): HiddenScope {
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const enabled = useEnabledWithAccess()
  const { data: providers = noProviders } = useProvidersQuery()
  const { data: scope, error, refetch } = useQuery({ ...providerVisibilityQuery(client), enabled })
  // Until the scope is ready the matcher is built from no scopes and would hide nothing; `known`
  // is what keeps lists from being shown by it.
  const hidden = scope?.status === 'ready' ? scope.hidden : noScopes
  const catalogues = useQueries({
    queries: cataloguedProviders.map((providerId) => {
      // A catalogue is read only for a connected provider with hidden projects, as nothing else
      // needs the names.
      const summary = providers.find(({ id }) => id === providerId)
      return {
        ...providerProjectsQuery(client, queryClient, { providerId }, summary),
        enabled: enabled && summary?.connected === true && hidesProjects(hidden[providerId]),
      }
    }),
  })
  // A catalogue that failed to refresh but still has earlier data goes on being used.
  const failed = catalogues.find((read) => read.isError && read.data === undefined)
  const { matcher, projects } = matcherFor(
    hidden,
    catalogues.map(({ data }) => data?.projects ?? noProjects),
    providers,
  )
  // The back end can report a failure within a successful answer, which brings no error, so one is
  // made below. A failed refresh is no failure while an earlier answer is there.
  const isRefused = scope?.status === 'failed'
  return {
    matcher,
    known: scope?.status === 'ready',
    projects,
    projectsPending: catalogues.some((read) => read.isLoading),
    failure:
      isRefused || (error && !scope)
        ? { error: error ?? new Error(t('providers.hiddenScope.failed')), refetch }
        : undefined,
    projectsFailure: failed && { error: failed.error!, refetch: failed.refetch },
  }
}

/** Lists are long, and several components show the same one. */
const filteredLists = new WeakMap<object, { matcher: VisibilityMatcher; filter: unknown; filtered: unknown }>()

/**
 * Keeps one outcome for each list, for the matcher and filter used last. Components with the same
 * list thus get the same filtered object, and the entry goes when the list itself is no longer
 * used.
 */
function filterOnce<Data>(data: Data, filter: HiddenFilter<Data>, matcher: VisibilityMatcher): Data {
  const key = data as Data & object
  const known = filteredLists.get(key)
  if (known?.matcher === matcher && known.filter === filter) return known.filtered as Data
  const filtered = filter(data, matcher)
  filteredLists.set(key, { matcher, filter, filtered })
  return filtered
}

type AnyResult<Data> = Pick<UseQueryResult<Data>, 'data' | 'error' | 'isPending' | 'refetch'>

/**
 * Laid over a result that has data, so that a held or failed list does not pass for a loaded one.
 */
const withoutData = { data: undefined, isSuccess: false, isPlaceholderData: false } as const

/**
 * The result of a list without what the person hides. Until that is known the list is still loading, and nothing of it
 * shows. `items` are the issues in it whose project may have to be looked up first.
 */
export function applyHiddenScope<Data, Result extends AnyResult<Data>>(
  result: Result & { data: Data | undefined },
  { matcher, known, projectsPending, failure, projectsFailure }: HiddenScope,
  filter: HiddenFilter<Data>,
  items: readonly ProviderIssueRow[] = [],
): Result {
  const { data } = result
  // A list without data keeps its own loading or error state, whatever the scope says.
  if (data === undefined) return result
  // Issues are held only while the projects are being looked up or could not be. After that the
  // filter decides, even about issues whose project is unknown.
  const isHeld = (projectsPending || projectsFailure !== undefined) && items.some((item) => matcher.holdsIssue(item))
  // A scope that can't be read fails the list at once. A failed catalogue has to wait for the
  // others: with one failed and one loading, the list is still loading.
  const reason = failure ?? (isHeld && !projectsPending ? projectsFailure : undefined)
  // `reason` also replaces `refetch`, so trying again reads the scope or the catalogue that failed
  // and not the list.
  if (reason) {
    const failedFirstLoad = {
      ...withoutData,
      ...reason,
      status: 'error',
      fetchStatus: 'idle',
      isPending: false,
      isLoading: false,
      isFetching: false,
      isError: true,
      isLoadingError: true,
    }
    return { ...result, ...failedFirstLoad }
  }
  if (!known || isHeld) {
    const loading = { ...withoutData, status: 'pending', isPending: true, isLoading: true, isError: false, error: null }
    return { ...result, ...loading }
  }
  // With nothing hidden, or a filter that returns its input, the same result object goes back and
  // nothing downstream sees a change.
  const filtered = matcher.empty ? data : filterOnce(data, filter, matcher)
  return filtered === data ? result : { ...result, data: filtered }
}

export function useVisibleResult<Data, Result extends AnyResult<Data>>(
  result: Result & { data: Data | undefined },
  filter: HiddenFilter<Data>,
  items?: readonly ProviderIssueRow[],
): Result {
  return applyHiddenScope(result, useHiddenScope(), filter, items)
}

/** For lists of issues that come from elsewhere: which providers' issues can't be judged yet. @uncalled */
export function useHiddenCoverage(items: readonly ProviderIssueRow[]): ReadCoverage & Pick<HiddenScope, 'projects'> {
  const { matcher, projects } = useHiddenScope()
  // The set names each provider once: three undecided issues from 'azure' give ['azure'].
  const undecided = new Set(items.filter((item) => matcher.holdsIssue(item)).map(({ providerId }) => providerId))
  return {
    projects,
    ...(undecided.size > 0 && { fetchFailed: true, incompleteProviderIds: [...undecided] }),
  }
}
