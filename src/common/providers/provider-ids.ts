/** How requests, pages, tasks and stored snapshots name a git host or tracker. */
export const providerIds = [
  'azure',
  'azureDevopsServer',
  'bitbucket',
  'bitbucketServer',
  'github',
  'githubEnterprise',
  'gitlab',
  'gitlabSelfHosted',
  'jira',
  'jiraServer',
  'linear',
  'trello',
  'asana',
] as const
export type ProviderId = (typeof providerIds)[number]

export const isProviderId = (value: unknown): value is ProviderId => providerIds.includes(value as ProviderId)

const oneOf =
  <const Id extends ProviderId>(...ids: Id[]) =>
  (value: unknown): value is Id =>
    ids.includes(value as Id)

/**
 * Providers that people host themselves. Each installation has connections of its own; every other provider reads with
 * a single one.
 */
export const isSelfHostedProvider = oneOf(
  'azureDevopsServer',
  'bitbucketServer',
  'githubEnterprise',
  'gitlabSelfHosted',
  'jiraServer',
)

/** Trackers hold issues only, and no git remote lies on them. */
export const isTrackerProvider = oneOf('jira', 'jiraServer', 'linear', 'trello', 'asana')

export const isGitHostProvider = (value: unknown): value is ProviderId =>
  isProviderId(value) && !isTrackerProvider(value)

export const hasIssues = (providerId: ProviderId): boolean => providerId !== 'bitbucketServer'

export const isGitHubProvider = oneOf('github', 'githubEnterprise')
export const isGitLabProvider = oneOf('gitlab', 'gitlabSelfHosted')
export const isJiraProvider = oneOf('jira', 'jiraServer')

/** Azure DevOps: its items live in projects, and its work items have no repository. */
export const isProjectScopedProvider = oneOf('azure', 'azureDevopsServer')

/** The base URL may carry a context path, which the links of its items repeat. */
export const isPathPrefixedProvider = oneOf('azureDevopsServer', 'bitbucketServer')

/** Identified by their host, which the keys of their items carry. */
export const isHostBearingProvider = oneOf('githubEnterprise', 'gitlabSelfHosted')

const traits = {
  /** Looking an issue up takes the repository that led to it, since that places the collection. */
  issueScopeCarriesRepo: oneOf('azureDevopsServer'),
  /** A lookup's `host` holds a whole address, whose path is spelt in one way only. */
  caseSensitiveHost: oneOf('azureDevopsServer', 'bitbucketServer', 'jiraServer'),
}

export const providerHasTrait = (providerId: string, trait: keyof typeof traits): boolean => traits[trait](providerId)

export const providerNames: Record<ProviderId, string> = {
  azure: 'Azure DevOps',
  azureDevopsServer: 'Azure DevOps Server',
  bitbucket: 'Bitbucket',
  bitbucketServer: 'Bitbucket Data Center',
  github: 'GitHub',
  githubEnterprise: 'GitHub Enterprise',
  gitlab: 'GitLab',
  gitlabSelfHosted: 'GitLab Self-Hosted',
  jira: 'Jira',
  jiraServer: 'Jira Server',
  linear: 'Linear',
  trello: 'Trello',
  asana: 'Asana',
}
