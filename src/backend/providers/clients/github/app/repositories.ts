/*
 * Reads facts about a repository: default branch, fork parent, visibility, access and stacks. The
 * GraphQL reads go through `findIn`, which gives undefined for what doesn't exist, so callers test
 * for that rather than catch. Access and stacks use the REST API, where a missing repository is a
 * failed request.
 */
import { toProviderReference } from '#common/providers/models/item-parts.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { lookUpIn, type RepositoryName } from '../host/read.ts'
import type { StackResource } from '../model/nodes.ts'
import type { GitHubRequests } from './requesters.ts'

const stacksPerPage = 100
/**
 * Together with the page size this caps the result at 20 × 100 = 2000 stacks and keeps the loop
 * finite.
 */
const mostStackPages = 20

/** Sends a `lookUpIn` read. Undefined for something that doesn't exist. */
export const findIn = <Item>(github: GitHubRequests, ...read: Parameters<typeof lookUpIn>) =>
  github.find(lookUpIn<Item>(...read))

const getDefaultBranchName = (github: GitHubRequests, name: RepositoryName): Promise<string | undefined> =>
  findIn(github, name, 'getDefaultBranch', {}, ['defaultBranchRef', 'name'])

export const repositoryOperations = {
  getDefaultBranchName,

  async getDefaultBranch(github: GitHubRequests, repository: RepositoryName) {
    const name = await getDefaultBranchName(github, repository)
    return name === undefined ? undefined : { provider: toProviderReference(github.provider), name }
  },

  async getRepositoryMetadata(github: GitHubRequests, name: RepositoryName) {
    type Named = { owner: { login: string }; name: string }
    const fields = () => 'owner { login } name parent { owner { login } name }'
    // Without steps, the fields are read from the repository itself.
    const read = findIn<Named & { parent: Named | null }>(github, name, 'getRepositoryMetadata', {}, [], fields)
    const repository = await read
    if (!repository) return undefined
    // Null means that the repository isn't a fork, and it is what `isFork` is derived from.
    const { parent } = repository
    return {
      provider: toProviderReference(github.provider),
      owner: repository.owner.login,
      name: repository.name,
      isFork: parent !== null,
      parent: parent ? { owner: parent.owner.login, name: parent.name } : undefined,
    }
  },

  async getRepositoryVisibility(github: GitHubRequests, name: RepositoryName) {
    const visibility = await findIn<string>(github, name, 'getRepositoryVisibility', {}, ['visibility'])
    // Besides PUBLIC there are PRIVATE and INTERNAL; both count as private.
    return visibility && (visibility === 'PUBLIC' ? 'public' : 'private')
  },

  /**
   * Whether the token can read a repository. GraphQL also calls it missing when its organization refuses the token; the
   * REST API tells which is true.
   */
  async getRepositoryAccess(github: GitHubRequests, { owner, repo }: RepositoryName): Promise<void> {
    // The answer is dropped: returning means the token can read the repository, and a rejection
    // carries the reason.
    await github.rest('GET /repos/{owner}/{repo}', { owner, repo }, { deferFailure: true })
  },

  /** The stacks of a repository; undefined where the repository, or the installation, has none. */
  async getRepositoryStacks(
    github: GitHubRequests,
    { owner, repo }: RepositoryName,
  ): Promise<StackResource[] | undefined> {
    const stacks: StackResource[] = []
    for (let page = 1; page <= mostStackPages; page++) {
      const parameters = { owner, repo, per_page: stacksPerPage, page }
      const read = github.rest('GET /repos/{owner}/{repo}/stacks', parameters)
      const answer = await orWhenNotFound(read, undefined)
      // Not found on any page gives undefined, also after earlier pages were read.
      if (!answer) return undefined
      stacks.push(...answer.body)
      // A short page is the last. With exactly 200 stacks a third request is needed, which comes
      // back empty.
      if (answer.body.length < stacksPerPage) break
    }
    return stacks
  },
}
