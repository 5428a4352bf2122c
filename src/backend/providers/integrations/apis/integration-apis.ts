/*
 * Builds one client per git host on first use and shares it afterwards. `createIntegrationApis`
 * wraps each client's import and construction in `lazily`, and the returned getters start or reuse
 * that work. The Azure caches and the GitHub installations exist from the start and are passed to
 * their clients, so code that reads them here sees the same objects as the client.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import type { AzureDevOpsApi } from '#backend/providers/clients/azure/app/azure-devops-api.ts'
import {
  AzureWorkItemDescriptionsCache,
  AzureWorkItemStatesCache,
} from '#backend/providers/clients/azure/metadata/metadata-caches.ts'
import type { BitbucketApi } from '#backend/providers/clients/bitbucket/app/bitbucket-api.ts'
import type { ApiClientContext } from '#backend/providers/clients/frame/context.ts'
import type { GitHubApi } from '#backend/providers/clients/github/app/github-api.ts'
import {
  createGitHubInstallations,
  type GitHubInstallations,
} from '#backend/providers/clients/github/host/installations.ts'
import type { GitLabApi } from '#backend/providers/clients/gitlab/app/gitlab-api.ts'

/**
 * The app-level clients of the git hosts. Each is loaded when it is first needed; one that can't be loaded stays
 * absent.
 */
export interface IntegrationApis extends Disposable {
  readonly azureWorkItemStates: AzureWorkItemStatesCache
  readonly azureWorkItemDescriptions: AzureWorkItemDescriptionsCache
  readonly gitHubInstallations: GitHubInstallations
  readonly github: Promise<GitHubApi | undefined>
  readonly gitlab: Promise<GitLabApi | undefined>
  /** GitLab's client if it was loaded already. Never loads it. */
  readonly gitlabIfBuilt: Promise<GitLabApi | undefined> | undefined
  readonly bitbucket: Promise<BitbucketApi | undefined>
  readonly azure: Promise<AzureDevOpsApi | undefined>
}

/**
 * Holds the promise, not the finished client, so callers that arrive while it is being built share
 * one build. A failure is logged and becomes undefined. That result is kept as well, so a failed
 * build isn't tried again.
 */
function lazily<Client>(build: () => Promise<Client>) {
  let client: Promise<Client | undefined> | undefined
  return {
    // Undefined until the first `get`. After a failed build it is a promise of undefined, so
    // callers must check both.
    peek: () => client,
    get: () =>
      (client ??= build().catch((err: unknown) => {
        Logger.error(err, 'Failed to construct integration API client')
        return undefined
      })),
  }
}

export function createIntegrationApis(context: ApiClientContext): IntegrationApis {
  const states = new AzureWorkItemStatesCache()
  const descriptions = new AzureWorkItemDescriptionsCache()
  const gitHubInstallations = createGitHubInstallations()
  // The import stands inside the function so that the client's module isn't loaded before someone
  // asks for it.
  const github = lazily(async () =>
    (await import('#backend/providers/clients/github/app/github-api.ts')).createGitHubApi(context, gitHubInstallations),
  )
  const gitlab = lazily(async () =>
    (await import('#backend/providers/clients/gitlab/app/gitlab-api.ts')).createGitLabApi(context),
  )
  const bitbucket = lazily(async () =>
    (await import('#backend/providers/clients/bitbucket/app/bitbucket-api.ts')).createBitbucketApi(context),
  )
  const azure = lazily(async () =>
    (await import('#backend/providers/clients/azure/app/azure-devops-api.ts')).createAzureDevOpsApi(
      context,
      states,
      descriptions,
    ),
  )

  return {
    azureWorkItemStates: states,
    azureWorkItemDescriptions: descriptions,
    gitHubInstallations,
    // Reading the property starts the load. Spreading or destructuring the whole object would
    // therefore build clients nobody asked for.
    get github() {
      return github.get()
    },
    get gitlab() {
      return gitlab.get()
    },
    get gitlabIfBuilt() {
      return gitlab.peek()
    },
    get bitbucket() {
      return bitbucket.get()
    },
    get azure() {
      return azure.get()
    },
    // Empties the caches but keeps the instances, which an Azure client already built still holds.
    [Symbol.dispose]() {
      states.clear()
      descriptions.clear()
    },
  }
}
