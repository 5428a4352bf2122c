import type { RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import {
  decodedSegments,
  parseAzureRepositoryName,
  sameAzureName,
} from '#backend/providers/clients/azure/model/addresses.ts'

/*
 * A server can live under a virtual directory, and Azure leaves the project out of a repository's address when both have
 * one name. So `tfs/Team/_git/Web` may be the project Team of the collection tfs, or the project Web of the collection
 * Team under the directory tfs. Only the names of the server's collections tell which.
 */

type Placed = Pick<RepositoryDescriptor, 'owner' | 'virtualDirectory'>

const sameSegments = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((segment, index) => sameAzureName(segment, b[index]))

/** The address directly above a repository's collection. Undefined when it lies outside of the configured server. */
export function findAzureRepositoryApiBaseUrl(
  apiBaseUrl: string,
  { owner, virtualDirectory }: Placed,
): string | undefined {
  const directory = virtualDirectory ? decodedSegments(virtualDirectory) : undefined
  if (directory?.some((segment) => segment === '.' || segment === '..')) return undefined
  const { origin, pathname } = new URL(apiBaseUrl)
  const addressOf = (segments: readonly string[]) =>
    origin + segments.map((each) => `/${encodeURIComponent(each)}`).join('')

  const whole = decodedSegments(pathname)
  if (whole.length === 0) return addressOf(directory ?? [])
  const withoutOwner = sameAzureName(whole.at(-1), owner) ? whole.slice(0, -1) : whole
  if (!directory) return addressOf(withoutOwner)
  const match = [whole, withoutOwner].find((candidate) => sameSegments(candidate, directory))
  return match && addressOf(match)
}

export function getAzureRepositoryApiBaseUrl(apiBaseUrl: string, repository: Placed): string {
  const found = findAzureRepositoryApiBaseUrl(apiBaseUrl, repository)
  if (found === undefined) throw new Error(`The repositories of '${repository.owner}' do not lie on ${apiBaseUrl}`)
  return found
}

/**
 * The path before `owner`, when that "owner" may in truth be the end of the server's virtual directory; otherwise
 * undefined. The last segment of an address that is known to name a collection is no directory.
 */
export function getAzureScopeVirtualDirectory(
  apiBaseUrl: string,
  owner: string,
  addressesCollection = false,
): string | undefined {
  const segments = decodedSegments(new URL(apiBaseUrl).pathname)
  const place = (addressesCollection ? [-2] : [-1, -2]).find((index) => sameAzureName(segments.at(index), owner))
  return place === undefined ? undefined : segments.slice(0, place).map(encodeURIComponent).join('/')
}

const projectOf = ({ project, name }: RepositoryDescriptor) => project ?? parseAzureRepositoryName(name).project

export function isAzureProjectlessCandidate(
  apiBaseUrl: string,
  repository: RepositoryDescriptor,
  addressesCollection: boolean,
): boolean {
  const directory = getAzureScopeVirtualDirectory(apiBaseUrl, repository.owner, addressesCollection)
  return directory !== undefined && projectOf(repository) !== undefined
}

/**
 * Corrects a repository whose remote leaves out the project: when the owner is no collection but the project is one,
 * every name belongs one place further on.
 */
export function resolveAzureProjectlessRepository(
  apiBaseUrl: string,
  repository: RepositoryDescriptor,
  collections: readonly string[],
): RepositoryDescriptor {
  const { owner, virtualDirectory = getAzureScopeVirtualDirectory(apiBaseUrl, owner) } = repository
  const collection = collections.find((name) => sameAzureName(name, projectOf(repository)))
  if (!collection || collections.some((name) => sameAzureName(name, owner))) return repository
  const project = parseAzureRepositoryName(repository.name).repository
  const name = `${project}/_git/${project}`
  const directory = [virtualDirectory, encodeURIComponent(owner)].filter(Boolean).join('/')
  return { key: `${collection}/${name}`, owner: collection, name, project, virtualDirectory: directory }
}
