import type { QueryClient } from '@tanstack/react-query'
import type { RecoveryFamily } from '#contract/events.ts'
import { changeCredential } from '../cache/credential.ts'
import { queryKeys, recoveryFamilies } from '../cache/query-keys.ts'
import type { BackendClient } from '../client/backend-client.ts'

export const REFRESH_ACCOUNT_MUTATION_KEY = ['refreshAccount']

/** Brings the signed-in account up to date; answers false when the service could not be read. */
export const refreshAccountMutation = ({ account }: Pick<BackendClient, 'account'>, queryClient: QueryClient) => ({
  mutationKey: [...REFRESH_ACCOUNT_MUTATION_KEY],
  mutationFn: () => account.refreshAccount(),
  onSuccess: () => refreshAccountQueries(queryClient),
})

/** Reads again what the person's account decides. */
export async function refreshAccountQueries(queryClient: QueryClient): Promise<void> {
  const keys = [queryKeys.whoami(), queryKeys.qmUser(), queryKeys.authState(), queryKeys.aiCreditsRoot()]
  await Promise.all(keys.map((queryKey) => queryClient.invalidateQueries({ queryKey })))
}

/** What was read with the account's or its connections' credentials, and is nobody else's to see. */
const credentialScoped: readonly RecoveryFamily[] = [
  'aiCreditsRoot',
  'allIssues',
  'allIssuesFilteredRoot',
  'issueCommentsRoot',
  'issueCountsRoot',
  'linearProjectsRoot',
  'orgs',
  'prCountsRoot',
  'providerAutolinksRoot',
  'providerImageRoot',
  'providerIssue',
  'providerItemRoot',
  'providerProjectsRoot',
  'providerPullRequest',
  'providerReposRoot',
  'providerVisibility',
  'providerWarnings',
  'providers',
  'repoIssues',
  'repoPullRequests',
  'taskShares',
  'todoReadHealth',
]
const accountKeys = [
  queryKeys.whoami,
  queryKeys.qmUser,
  queryKeys.aiUsageBreakdown,
  queryKeys.issuesRoot,
  queryKeys.pullRequestsRoot,
  queryKeys.issueSearchProvider,
]

/** Somebody else may have signed in: drops what the one before could see, and reads anew what is on screen. */
export function applyAuthState(queryClient: QueryClient, authState: unknown): void {
  changeCredential(queryClient)
  const families = [...credentialScoped.map((family) => recoveryFamilies[family]), ...accountKeys]
  void queryClient.resetQueries({ predicate: ({ queryKey }) => families.some(({ match }) => match(queryKey)) })
  queryClient.setQueryData(queryKeys.authState(), authState)
}
