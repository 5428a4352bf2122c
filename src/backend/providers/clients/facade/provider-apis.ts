import { bindAzureDevOps } from '../azure/bindings.ts'
import type { AzureWorkItemDescriptionsCache, AzureWorkItemStatesCache } from '../azure/metadata/metadata-caches.ts'
import { bindBitbucket } from '../bitbucket/bindings.ts'
import type { ProviderApiConfig } from '../core/request.ts'
import { bindGitHub } from '../github/provider/github-provider-api.ts'
import { bindGitLab } from '../gitlab/provider/gitlab-provider-api.ts'
import { bindTrackers } from '../trackers/bindings.ts'
import type { BindingsById } from './descriptor.ts'

export interface AzureWorkItemCaches {
  azureWorkItemTypeStates: AzureWorkItemStatesCache
  azureWorkItemDescriptions: AzureWorkItemDescriptionsCache
}

/** One API object serves a cloud service and its self-hosted sibling; the base URL travels with each call. */
const families: ((config: ProviderApiConfig, caches: AzureWorkItemCaches) => BindingsById)[] = [
  bindAzureDevOps,
  bindBitbucket,
  bindGitHub,
  bindGitLab,
  bindTrackers,
]

export const createProviderApis = (config: ProviderApiConfig, caches: AzureWorkItemCaches): BindingsById =>
  Object.assign({}, ...families.map((bind) => bind(config, caches)))
