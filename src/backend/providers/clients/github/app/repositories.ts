import { toProviderReference } from '#common/providers/models/item-parts.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import type { StackResource } from '../model/nodes.ts'
import type { GitHubRequests, Variables } from './requesters.ts'

const stacksPerPage = 100
const mostStackPages = 20

export interface RepositoryName {
  owner: string
  repo: string
}

interface RepositoryQuery {
  operation: string
  /** Beside `$owner` and `$repo`. */
  declarations?: string
  variables?: Variables
  fields: string
  viewerFields?: string
}

/** Reads fields of one repository. Nothing when it doesn't exist. */
export async function queryRepository<Repository, Viewer = never>(
  github: GitHubRequests,
  { owner, repo }: RepositoryName,
  { operation, declarations = '', variables, fields, viewerFields }: RepositoryQuery,
): Promise<{ repository?: Repository | null; viewer?: Viewer }> {
  const read = github.graphql<{ repository: Repository | null; viewer?: Viewer }>(
    `query ${operation}($owner: String!, $repo: String! ${declarations}) {
      ${viewerFields ? `viewer { ${viewerFields} }` : ''}
      repository(owner: $owner, name: $repo) { ${fields} }
    }`,
    { owner, repo, ...variables },
  )
  return (await orWhenNotFound(read, undefined)) ?? {}
}

async function getDefaultBranchName(github: GitHubRequests, name: RepositoryName): Promise<string | undefined> {
  const query = { operation: 'getDefaultBranch', fields: 'defaultBranchRef { name }' }
  const { repository } = await queryRepository<{ defaultBranchRef: { name: string } | null }>(github, name, query)
  return repository?.defaultBranchRef?.name
}

export const repositoryOperations = {
  getDefaultBranchName,

  async getDefaultBranch(github: GitHubRequests, repository: RepositoryName) {
    const name = await getDefaultBranchName(github, repository)
    return name === undefined ? undefined : { provider: toProviderReference(github.provider), name }
  },

  async getRepositoryMetadata(github: GitHubRequests, name: RepositoryName) {
    type Named = { owner: { login: string }; name: string }
    const { repository } = await queryRepository<Named & { parent: Named | null }>(github, name, {
      operation: 'getRepositoryMetadata',
      fields: 'owner { login } name parent { owner { login } name }',
    })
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
    const query = { operation: 'getRepositoryVisibility', fields: 'visibility' }
    const { repository } = await queryRepository<{ visibility?: string }>(github, name, query)
    return repository?.visibility && (repository.visibility === 'PUBLIC' ? 'public' : 'private')
  },

  /** GraphQL calls a repository missing when its organization shuts the token out; the REST API says which it is. */
  async getRepositoryAccess(github: GitHubRequests, { owner, repo }: RepositoryName): Promise<void> {
    await github.request('GET /repos/{owner}/{repo}', { owner, repo }, { deferFailure: true })
  },

  /** Nothing where the repository, or the installation, has no stacks. */
  async getRepositoryStacks(
    github: GitHubRequests,
    { owner, repo }: RepositoryName,
  ): Promise<StackResource[] | undefined> {
    const stacks: StackResource[] = []
    for (let page = 1; page <= mostStackPages; page++) {
      const parameters = { owner, repo, per_page: stacksPerPage, page }
      const read = github.requestPreview<StackResource[]>('GET /repos/{owner}/{repo}/stacks', parameters)
      const answer = await orWhenNotFound(read, undefined)
      if (!answer) return undefined
      stacks.push(...answer.data)
      if (answer.data.length < stacksPerPage) break
    }
    return stacks
  },
}
