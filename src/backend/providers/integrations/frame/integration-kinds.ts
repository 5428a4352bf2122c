/*
 * Maps an integration id to a function that imports a module and resolves to the class in it, not
 * to an instance. The registry awaits that function, then constructs the class with itself, the id
 * and a host. The map is partial, so a lookup may find no entry and the caller must allow for
 * undefined.
 */
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { IntegrationBase } from './integration-base.ts'
import type { IntegrationServices } from './integration-sessions.ts'

/**
 * The registry passes an empty string as the domain for kinds that aren't self-hosted, and a
 * normalized host for the others.
 */
type IntegrationClass = new (services: IntegrationServices, id: IntegrationId, domain?: string) => IntegrationBase

/** The classes of all integrations. The code of each host is loaded when it is first needed. */
export const integrationKinds: Partial<Record<IntegrationId, () => Promise<IntegrationClass>>> = {
  // Both GitHub kinds come from one module, which is evaluated once.
  github: async () => (await import('../github/github-integration.ts')).GitHubIntegration,
  'cloud-github-enterprise': async () => (await import('../github/github-integration.ts')).GitHubEnterpriseIntegration,
  gitlab: async () => (await import('../gitlab/gitlab-integration.ts')).GitLabIntegration,
  'cloud-gitlab-self-hosted': async () => (await import('../gitlab/gitlab-integration.ts')).GitLabSelfHostedIntegration,
  azureDevOps: async () => (await import('../azure/azure-devops-integration.ts')).AzureDevOpsIntegration,
  'azure-devops-server': async () =>
    (await import('../azure/azure-devops-server-integration.ts')).AzureDevOpsServerIntegration,
  bitbucket: async () => (await import('../bitbucket/bitbucket-integration.ts')).BitbucketIntegration,
  'bitbucket-server': async () =>
    (await import('../bitbucket/bitbucket-server-integration.ts')).BitbucketServerIntegration,
  jira: async () => (await import('../trackers/jira/jira-integration.ts')).JiraIntegration,
  'jira-server': async () => (await import('../trackers/jira/jira-server-integration.ts')).JiraServerIntegration,
  linear: async () => (await import('../trackers/linear/linear-integration.ts')).LinearIntegration,
  trello: async () => (await import('../trackers/trello/trello-integration.ts')).TrelloIntegration,
}
