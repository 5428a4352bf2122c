import { toProviderReference } from '#common/providers/models/item-parts.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { lookUpInRepository, type RepositoryName } from '../host/read.ts'
import { versionedRestHeaders } from '../model/github-service.ts'
import type { StackResource } from '../model/nodes.ts'
import type { GitHubRequests } from './requesters.ts'

const stacksPerPage = 100
const mostStackPages = 20

/** `lookUpInRepository`, sent. Nothing for what doesn't exist. */
export const findInRepository = <Item>(github: GitHubRequests, ...read: Parameters<typeof lookUpInRepository>) =>
  github.find(lookUpInRepository<Item>(...read))

async function getDefaultBranchName(github: GitHubRequests, name: RepositoryName): Promise<string | undefined> {
  const fields = 'defaultBranchRef { name }'
  const branch = findInRepository<{ name: string }>(github, name, 'getDefaultBranch', {}, fields, 'defaultBranchRef')
  return (await branch)?.name
}

export const repositoryOperations = {
  getDefaultBranchName,

  async getDefaultBranch(github: GitHubRequests, repository: RepositoryName) {
    const name = await getDefaultBranchName(github, repository)
    return name === undefined ? undefined : { provider: toProviderReference(github.provider), name }
  },

  async getRepositoryMetadata(github: GitHubRequests, name: RepositoryName) {
    type Named = { owner: { login: string }; name: string }
    const repository = await findInRepository<Named & { parent: Named | null }>(
      github,
      name,
      'getRepositoryMetadata',
      {},
      'owner { login } name parent { owner { login } name }',
    )
    if (!repository) return undefined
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
    const read = findInRepository<string>(github, name, 'getRepositoryVisibility', {}, 'visibility', 'visibility')
    const visibility = await read
    return visibility && (visibility === 'PUBLIC' ? 'public' : 'private')
  },

  /** GraphQL calls a repository missing when its organization shuts the token out; the REST API says which it is. */
  async getRepositoryAccess(github: GitHubRequests, { owner, repo }: RepositoryName): Promise<void> {
    await github.rest('GET /repos/{owner}/{repo}', { owner, repo }, { deferFailure: true })
  },

  /** Nothing where the repository, or the installation, has no stacks. */
  async getRepositoryStacks(
    github: GitHubRequests,
    { owner, repo }: RepositoryName,
  ): Promise<StackResource[] | undefined> {
    const stacks: StackResource[] = []
    for (let page = 1; page <= mostStackPages; page++) {
      const parameters = { owner, repo, per_page: stacksPerPage, page }
      const read = github.rest('GET /repos/{owner}/{repo}/stacks', parameters, { headers: versionedRestHeaders })
      const answer = await orWhenNotFound(read, undefined)
      if (!answer) return undefined
      stacks.push(...answer.body)
      if (answer.body.length < stacksPerPage) break
    }
    return stacks
  },
}
