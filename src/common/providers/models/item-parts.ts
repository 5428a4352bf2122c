import type { IntegrationId } from '../integration-ids.ts'

/** The provider that an item was read through. */
export interface ProviderReference {
  id: IntegrationId
  name: string
  domain: string
  icon: string
}

/** Takes the four members out of an integration, so that no item leads to a session and its token. */
export const toProviderReference = ({ id, name, domain, icon }: ProviderReference): ProviderReference => ({
  id,
  name,
  domain,
  icon,
})

const sharedReferences = new WeakMap<ProviderReference, ProviderReference>()

/**
 * One reference for all the rows of a read: a sweep keeps thousands, and what it allocates is most of what it costs.
 */
export const sharedProviderReference = (provider: ProviderReference): ProviderReference =>
  sharedReferences.getOrInsertComputed(provider, toProviderReference)

/** A person as an item names them. */
export interface ItemAccount {
  id: string
  name?: string
  username?: string
  email?: string
  avatarUrl?: string
  url?: string
}

/** A person as a provider knows them: the current user, or the author of a commit. */
export interface Account extends ItemAccount {
  provider: ProviderReference
}

/** Which kind of read produced an item, and so which of its fields were fetched. */
export type ReadProjection =
  | 'point'
  | 'batch'
  | 'search'
  | 'search-summary'
  | 'text-search'
  | 'project'
  | 'account'
  | 'account-summary'
  | 'repos'

export type RepositoryAccessLevel = 'admin' | 'maintain' | 'write' | 'triage' | 'read' | 'none'

export interface ItemRepository {
  owner: string
  repo: string
  id?: string
  url?: string
  accessLevel?: RepositoryAccessLevel
}

/** A project (or team, or board), with the site, workspace or organization that it belongs to. */
export interface ItemProject {
  id: string
  name: string
  resourceId: string
  resourceName: string
}

export interface ItemLabel {
  name: string
  color?: string
}

export interface Milestone {
  id: string
  title: string
  number?: number
  state?: 'open' | 'closed'
  /** ISO 8601, a day or a time. */
  dueDate?: string
  url?: string
}

/** A repository as repository-scoped reads take it. */
export interface RepositoryDescriptor {
  /** The owner, a slash and the name. */
  key: string
  owner: string
  name: string
  project?: string
  /** The path before the collection on an Azure DevOps Server. */
  virtualDirectory?: string
}

/** A tracker's site, project or team. */
export interface ResourceDescriptor {
  key: string
  id: string
  name: string
  resourceId?: string
}

/** Tells a full descriptor from a bare reference. */
export function isResourceDescriptor(value: unknown): value is ResourceDescriptor {
  if (typeof value !== 'object' || value === null) return false
  const { key, id, name } = value as Record<string, unknown>
  return [key, id, name].every((member) => member !== undefined && member !== null)
}
