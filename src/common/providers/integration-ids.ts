import { isSelfHostedProvider, isTrackerProvider, type ProviderId } from './provider-ids.ts'

/**
 * The providers of each integration, in the order in which account-wide reads visit them: cloud git hosts, cloud
 * trackers, then the self-hosted ones.
 */
const providerIdsByIntegration = {
  azureDevOps: 'azure',
  bitbucket: 'bitbucket',
  github: 'github',
  gitlab: 'gitlab',
  jira: 'jira',
  linear: 'linear',
  trello: 'trello',
  'jira-server': 'jiraServer',
  'azure-devops-server': 'azureDevopsServer',
  'bitbucket-server': 'bitbucketServer',
  'cloud-github-enterprise': 'githubEnterprise',
  'cloud-gitlab-self-hosted': 'gitlabSelfHosted',
} as const satisfies Record<string, ProviderId>

/** How integrations, stored connections and the provider table name a git host or tracker. */
export type IntegrationId = keyof typeof providerIdsByIntegration

export const integrationIds = Object.keys(providerIdsByIntegration) as readonly IntegrationId[]

export const isIntegrationId = (value: unknown): value is IntegrationId =>
  integrationIds.includes(value as IntegrationId)

export const providerIdOf = (integrationId: IntegrationId): ProviderId => providerIdsByIntegration[integrationId]

/** The integration of a provider. Undefined for Asana, which has none, and for a text that names no provider. */
export const integrationIdOf = (providerId: string): IntegrationId | undefined =>
  integrationIds.find((id) => providerIdsByIntegration[id] === providerId)

/** Whether people host it themselves. There is one integration object for each of its domains. */
export const isSelfHostedIntegration = (id: IntegrationId): boolean => isSelfHostedProvider(providerIdOf(id))

export const isTrackerIntegration = (id: IntegrationId): boolean => isTrackerProvider(providerIdOf(id))

export const isAzureIntegration = (id: IntegrationId): boolean => id === 'azureDevOps' || id === 'azure-devops-server'

const publicDomains: Partial<Record<IntegrationId, string>> = {
  azureDevOps: 'dev.azure.com',
  bitbucket: 'bitbucket.org',
  github: 'github.com',
  gitlab: 'gitlab.com',
  jira: 'atlassian.net',
  linear: 'linear.app',
  trello: 'trello.com',
}

/** The web host of the public service; empty for a self-hosted kind. */
export const publicDomainOf = (id: IntegrationId): string => publicDomains[id] ?? ''
