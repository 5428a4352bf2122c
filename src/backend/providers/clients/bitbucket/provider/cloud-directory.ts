import type {
  ProviderPage,
  ProviderRepositoryRecord,
  RepositoryPermissions,
} from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { readAllProviderPages } from '#backend/providers/clients/core/collection-reads.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import { toBitbucketAccount, toBitbucketRef, toBitbucketRepository } from '../model/cloud-records.ts'
import type { BitbucketRepository, BitbucketUser, BitbucketWorkspace } from '../model/cloud-wire.ts'
import { cloudRepositoryRoute } from '../model/routes.ts'
import { commonPageSize, readCursorPage, readNumberedPage } from './cloud-pages.ts'
import type { Connect } from './connection.ts'

const rolesHighestFirst = ['admin', 'contributor', 'member'] as const
type Role = (typeof rolesHighestFirst)[number]

/** Takes a role, or the word for a repository's permission. */
const toPermissions = (word: string): RepositoryPermissions => ({
  canPush: ['admin', 'contributor', 'write'].includes(word),
  canCreateWebhook: word === 'admin',
  isAdmin: word === 'admin',
})

type Options = ProviderRequestOptions | undefined
type Paged<Input = object> = Input & { page?: number }

/** The user, their workspaces, and the repositories, refs and people in those. */
export function bitbucketDirectoryReads(connect: Connect) {
  async function getReposForWorkspace(input: Paged<{ workspace: string; minimumRole?: Role }>, options?: Options) {
    const query = { page: input.page, pagelen: commonPageSize, role: input.minimumRole }
    return readNumberedPage(connect(options), path`/repositories/${input.workspace}`, query, toBitbucketRepository)
  }

  return {
    async getCurrentUser(_input: object, options?: Options) {
      return { data: toBitbucketAccount(await connect(options).get<BitbucketUser>('/user')) }
    },

    async getRepo({ namespace, name }: RepositoryInput, options?: Options) {
      const repository = await connect(options).get<BitbucketRepository>(cloudRepositoryRoute(namespace, name))
      return { data: toBitbucketRepository(repository) }
    },

    getReposForWorkspace,

    /** Bitbucket tells a repository's role only by listing it under that role. */
    async getAllReposForWorkspaceWithPermissions(
      { workspace, minimumRole = 'member' }: { workspace: string; minimumRole?: Role },
      options?: Options,
    ): Promise<ProviderPage<ProviderRepositoryRecord[]>> {
      const roles = new Map<string, Role>()
      let repositories: ProviderRepositoryRecord[] = []
      let isPartial = false
      for (const role of rolesHighestFirst.slice(0, rolesHighestFirst.indexOf(minimumRole) + 1)) {
        const { data, stalled } = await readAllProviderPages((page?: number) =>
          getReposForWorkspace({ workspace, minimumRole: role, page }, options),
        )
        for (const { id } of data) if (!roles.has(id)) roles.set(id, role)
        repositories = data
        isPartial ||= stalled
      }
      return {
        data: repositories.map((each) => ({ ...each, permissions: toPermissions(roles.get(each.id) ?? 'member') })),
        ...(isPartial && { metadata: { completeness: 'partial' } }),
      }
    },

    async getReposForCurrentUser({ cursor }: { cursor?: string }, options?: Options) {
      const query = { role: 'member', pagelen: commonPageSize, after: cursor }
      return readCursorPage(connect(options), '/repositories', query, 'after', toBitbucketRepository)
    },

    async getBranches({ repo, page }: Paged<{ repo: RepositoryInput }>, options?: Options) {
      const route = `${cloudRepositoryRoute(repo.namespace, repo.name)}/refs/branches`
      return readNumberedPage(connect(options), route, { page, pagelen: commonPageSize }, toBitbucketRef)
    },

    async getTags({ repo, cursor }: { repo: RepositoryInput; cursor?: string }, options?: Options) {
      const route = `${cloudRepositoryRoute(repo.namespace, repo.name)}/refs/tags`
      return readCursorPage(connect(options), route, { pagelen: commonPageSize, page: cursor }, 'page', toBitbucketRef)
    },

    async getWorkspacesForCurrentUser({ page, administrator }: Paged<{ administrator?: boolean }>, options?: Options) {
      return readNumberedPage(connect(options), '/user/workspaces', { page, pagelen: 50, administrator }, toWorkspace)
    },

    async getWorkspacesForUser({ page }: Paged, options?: Options) {
      return readNumberedPage(connect(options), '/user/permissions/workspaces', { page, pagelen: 50 }, toWorkspace)
    },

    async getAccountsForWorkspace({ workspace, page }: Paged<{ workspace: string }>, options?: Options) {
      const toAccount = ({ user }: { user: BitbucketUser }) => toBitbucketAccount(user)
      return readNumberedPage(
        connect(options),
        path`/workspaces/${workspace}/members`,
        { page, pagelen: 100 },
        toAccount,
      )
    },

    /** By the repository's id. */
    async getReposPermissionsForCurrentUser(
      { page }: Paged,
      options?: Options,
    ): Promise<ProviderPage<Record<string, RepositoryPermissions>>> {
      const { data, pageInfo } = await readNumberedPage(
        connect(options),
        '/user/permissions/repositories',
        { page, pagelen: 100 },
        (entry: { repository: BitbucketRepository; permission: string }) =>
          [entry.repository.uuid, toPermissions(entry.permission)] as const,
      )
      return { data: Object.fromEntries(data), pageInfo }
    },
  }
}

function toWorkspace({ workspace: { uuid, slug, name } }: { workspace: BitbucketWorkspace }) {
  return { id: uuid, slug, name: name ?? null }
}
