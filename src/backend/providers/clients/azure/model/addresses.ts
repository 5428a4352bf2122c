import { decodeSegment, rawSegments } from '#common/providers/addresses/base-urls.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'

export const azureCloudUrl = 'https://dev.azure.com'

/** The cloud service's host for identities and groups. */
export const azureIdentityUrl = 'https://vssps.dev.azure.com'

/** The cloud service's host for profiles, and for the list of a person's organizations. */
export const azureProfileUrl = 'https://app.vssps.visualstudio.com/_apis'

/** The address of a repository's web page, from which git clones, too. */
export function repositoryWebUrl(baseUrl: string, namespace: string, project: string, repository: string): string {
  return `${baseUrl.replace(/\/+$/, '')}/${path`${namespace}/${project}/_git/${repository}`}`
}

/**
 * Splits the name in a git remote: `project/_git/repository`, or `project/repository` over SSH. Where the repository is
 * named like its project, Azure leaves the project out: `_git/repository`.
 */
export function parseAzureRepositoryName(name: string): { project: string | undefined; repository: string } {
  const segments = name.split('/')
  const repository = segments.pop() ?? name
  if (segments.at(-1)?.toLowerCase() !== '_git') return { project: segments.at(-1), repository }
  return { project: segments.at(-2) ?? repository, repository }
}

/** Compares names of organizations, collections, projects or repositories, whose case Azure DevOps ignores. */
export const sameAzureName = (a: string | undefined, b: string | undefined): boolean =>
  a !== undefined && a.toLowerCase() === b?.toLowerCase()

/** Keeps the first spelling of each name, and drops empty ones. */
export function uniqueAzureNames(names: Iterable<string | undefined>): string[] {
  const unique = new Map<string, string>()
  for (const name of names) if (name && !unique.has(name.toLowerCase())) unique.set(name.toLowerCase(), name)
  return [...unique.values()]
}

/** The decoded segments of a path. A segment without a valid encoding stays as it is. */
export const decodedSegments = (pathname: string): string[] =>
  rawSegments(pathname).map((segment) => decodeSegment(segment) ?? segment)
