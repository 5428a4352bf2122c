import { pathSegments, rawSegments } from '#common/providers/addresses/base-urls.ts'
import { parseDomain } from '#common/providers/addresses/hosts.ts'
import { isGitHubProvider, isGitLabProvider, type ProviderId } from '#common/providers/provider-ids.ts'

export type GitHostItemPath =
  | { kind: 'github'; owner: string; repo: string; type: 'issues' | 'pull'; number: string }
  /** An item on GitLab. `projectPath` may begin with the context path of a self-hosted installation. */
  | { kind: 'gitlab'; projectPath: string; type: 'issues' | 'merge_requests' | 'work_items'; iid: string }

export function parseGitHostItemPath(providerId: ProviderId, path: string): GitHostItemPath | undefined {
  if (isGitHubProvider(providerId)) {
    const parts = /^\/(?<owner>[^/]+)\/(?<repo>[^/]+)\/(?<type>issues|pull)\/(?<number>\d+)\/?$/.exec(path)?.groups
    return parts && ({ kind: 'github', ...parts } as GitHostItemPath)
  }
  if (!isGitLabProvider(providerId)) return undefined
  const parts = /^\/(?<projectPath>.+?)\/-\/(?<type>issues|merge_requests|work_items)\/(?<iid>\d+)\/?$/.exec(
    path,
  )?.groups
  return parts && ({ kind: 'gitlab', ...parts } as GitHostItemPath)
}

export interface ApiRootForPath {
  /** The installation's address: the origin, and the context path if there is one. */
  apiRoot: string
  /** The project's path below that, decoded. */
  path: string
  /** How many segments the context path has. */
  depth: number
}

/**
 * Separates the installation's address from the project's path. Undefined for a project outside of the connection's
 * context path, which belongs to another installation on that host.
 */
export function resolveApiRootForPath(
  url: URL,
  projectPath: string,
  domain: string | undefined,
): ApiRootForPath | undefined {
  const contextPath = domain?.trim() ? parseDomain(domain)?.pathname : ''
  if (contextPath === undefined) return undefined
  const [project, context] = [pathSegments(projectPath), pathSegments(contextPath)]
  if (!project || !context || project.length <= context.length) return undefined
  if (!context.every((segment, index) => segment === project[index])) return undefined
  const apiRoot = [url.origin, ...rawSegments(contextPath)].join('/')
  return { apiRoot, path: project.slice(context.length).join('/'), depth: context.length }
}
