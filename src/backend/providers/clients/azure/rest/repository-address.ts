/*
 * Builds the REST address of a Git repository beneath its organization and project, and throws
 * when the project is missing, before any request is made with the address.
 */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import type { AzureRestContext } from './rest-context.ts'

export function requireProject({ project }: { project?: string }): string {
  if (!project) throw new Error('Azure DevOps requires a "project" (name or ID) for this function.')
  return project
}

export function getRepoApiUrl(rest: AzureRestContext, repo: RepositoryInput): string {
  return rest.collectionUrl(repo.namespace) + path`/${requireProject(repo)}/_apis/git/repositories/${repo.name}`
}
