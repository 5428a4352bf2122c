/*
 * Builds the Bitbucket Cloud requests for repositories and for the author of a commit, each paired
 * with the function that reads its answer. Repository answers go through `toBitbucketRepository`,
 * so callers see the shared record and not the wire format.
 */
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { toBitbucketRepository } from '../model/cloud-records.ts'
import type { BitbucketCommit, BitbucketPage, BitbucketRepository } from '../model/cloud-wire.ts'
import { commonPageSize, listPage } from './pages.ts'
import { readAt } from './read.ts'
import { cloudCommitRoute, cloudRepositoryRoute, type RepositoryName } from './routes.ts'

export type BitbucketRole = 'admin' | 'contributor' | 'member'

export const oneRepository = (repository: RepositoryName) =>
  readAt(cloudRepositoryRoute(repository), (raw: BitbucketRepository) => toBitbucketRepository(raw))

/**
 * Pages through a workspace, optionally narrowed to the repositories in which the user has `role`.
 * Unlike the list below, it hands out paging information.
 */
export const repositoriesOf = (workspace: string, { page, role }: { page?: number; role?: BitbucketRole }) =>
  listPage(path`/repositories/${workspace}`, { page, pagelen: commonPageSize, role }, toBitbucketRepository)

/** The first page of the repositories to which the user may push, with the workspaces of their parents. */
export const writableRepositoriesOf = (workspace: string) =>
  readAt(
    withQuery(path`/repositories/${workspace}`, { role: 'contributor', fields: '+values.parent.workspace' }),
    (answer: Partial<BitbucketPage<BitbucketRepository>> | null) => answer?.values?.map(toBitbucketRepository),
  )

/**
 * Answers the author as Bitbucket sends it, unmapped, or undefined if the answer is null or names
 * no author.
 */
export const authorOfCommit = (repository: RepositoryName, sha: string) =>
  readAt(cloudCommitRoute(repository, sha), (commit: BitbucketCommit | null) => commit?.author)
