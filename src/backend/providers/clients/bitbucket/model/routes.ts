/** Where a repository lies below the base of the REST API. */
import { path } from '#backend/providers/clients/core/addresses.ts'

export const cloudRepositoryRoute = (workspace: string, slug: string): string =>
  path`/repositories/${workspace}/${slug}`

export const serverRepositoryRoute = (projectKey: string, slug: string): string =>
  path`/projects/${projectKey}/repos/${slug}`

/** The most that Bitbucket Cloud answers at once. */
export const mostPullRequestsPerPage = 50
