/*
 * Translates between the kind of a git remote and the integration that serves it. One direction
 * normalizes a spelled kind or picks the integration from kind and domain, where the domain
 * decides between a public service and a self-hosted server. The table at the end leads back, with
 * both variants of a host sharing one kind except for Bitbucket.
 */
import { cloudProviderOfHost } from './addresses/hosts.ts'
import type { IntegrationId } from './integration-ids.ts'

export type GitRemoteProviderKind =
  | 'github'
  | 'gitlab'
  | 'bitbucket'
  | 'bitbucket-server'
  | 'azure-devops'
  | 'gitea'
  | 'gerrit'

/**
 * Keys must be in lower case, because the lookup lowers its text first.
 */
const kindsBySpelling = new Map<string, GitRemoteProviderKind>([
  ['github', 'github'],
  ['gitlab', 'gitlab'],
  ['bitbucket', 'bitbucket'],
  ['bitbucket-server', 'bitbucket-server'],
  ['bitbucketserver', 'bitbucket-server'],
  ['azure-devops', 'azure-devops'],
  ['azuredevops', 'azure-devops'],
  ['gitea', 'gitea'],
  ['gerrit', 'gerrit'],
])

export const normalizeRemoteProviderKind = (text: string): GitRemoteProviderKind | undefined =>
  kindsBySpelling.get(text.toLowerCase())

/** `custom` marks a remote whose kind the person configured. */
export function integrationIdForRemote(
  descriptor: { id?: string; domain?: string; custom?: boolean } | undefined,
): IntegrationId | undefined {
  const { id, domain, custom } = descriptor ?? {}
  const cloud = cloudProviderOfHost(domain ?? '')
  switch (id) {
    case 'azure-devops':
      if (cloud === 'azure') return 'azureDevOps'
      // A configured remote on another host is not assumed to be an Azure DevOps server.
      return custom ? undefined : 'azure-devops-server'
    case 'bitbucket':
    case 'bitbucket-server':
      // The host overrides the id, so either spelling can lead to either integration.
      return cloud === 'bitbucket' ? 'bitbucket' : 'bitbucket-server'
    case 'github':
      // Without a domain the public service is assumed.
      return domain && cloud !== 'github' ? 'cloud-github-enterprise' : 'github'
    case 'gitlab':
      return domain && cloud !== 'gitlab' ? 'cloud-gitlab-self-hosted' : 'gitlab'
    default:
      return undefined
  }
}

/** The host kind of the remotes that an integration serves. A tracker has none. */
export const remoteKindsByIntegration: Partial<Record<IntegrationId, GitRemoteProviderKind>> = {
  azureDevOps: 'azure-devops',
  'azure-devops-server': 'azure-devops',
  bitbucket: 'bitbucket',
  'bitbucket-server': 'bitbucket-server',
  github: 'github',
  'cloud-github-enterprise': 'github',
  gitlab: 'gitlab',
  'cloud-gitlab-self-hosted': 'gitlab',
}
