/** Routes to a repository, below the base of the REST API. */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'

/** The owner of the repository; on a server, the project's key. */
export interface RepositoryName {
  owner: string
  repo: string
}

export const toRepositoryName = ({ namespace, name }: RepositoryInput): RepositoryName => ({
  owner: namespace,
  repo: name,
})

export const cloudRepositoryRoute = ({ owner, repo }: RepositoryName): string => path`/repositories/${owner}/${repo}`

export const cloudCommitRoute = (repository: RepositoryName, sha: string): string =>
  cloudRepositoryRoute(repository) + path`/commit/${sha}`

export const serverRepositoryRoute = ({ owner, repo }: RepositoryName): string => path`/projects/${owner}/repos/${repo}`
