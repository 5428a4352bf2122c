import { bindAzureDevOps } from '../azure/bindings.ts'
import type { AzureWorkItemDescriptionsCache, AzureWorkItemStatesCache } from '../azure/metadata/metadata-caches.ts'
import { bindBitbucket } from '../bitbucket/bindings.ts'
import type { ProviderApiConfig } from '../core/request.ts'
import type { GitHubInstallations } from '../github/host/installations.ts'
import { bindGitHub } from '../github/provider/github-provider-api.ts'
import { bindGitLab } from '../gitlab/provider/gitlab-provider-api.ts'
import { bindTrackers } from '../trackers/bindings.ts'
import type { BindingsById } from './descriptor.ts'

/** Knowledge about the hosts that the facade shares with the app-level clients. */
export interface SharedKnowledge {
  azureWorkItemTypeStates: AzureWorkItemStatesCache
  azureWorkItemDescriptions: AzureWorkItemDescriptionsCache
  gitHubInstallations: GitHubInstallations
}

/**
 * Creates the API objects of each family of hosts. One object serves a cloud service and its self-hosted sibling; the
 * base URL comes with each call.
 */
const families: ((config: ProviderApiConfig, shared: SharedKnowledge) => BindingsById)[] = [
  bindAzureDevOps,
  bindBitbucket,
  bindGitHub,
  bindGitLab,
  bindTrackers,
]

export const createProviderApis = (config: ProviderApiConfig, shared: SharedKnowledge): BindingsById =>
  Object.assign({}, ...families.map((bind) => bind(config, shared)))
