/*
 * Reads Bitbucket Cloud's user, workspaces, repositories, refs, members and permissions, and maps
 * them to the shared records. Most methods describe one page as a read and hand it to the
 * connection's ask, so the caller follows pageInfo for more. The listing with permissions is
 * different: it walks through all pages itself, once for each role, and combines the results.
 */
import type {
  ProviderPage,
  ProviderRepositoryRecord,
  RepositoryPermissions,
} from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { readAllProviderPages } from '#backend/providers/clients/core/collection-reads.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import { type BitbucketRole, oneRepository, repositoriesOf } from '../host/cloud-repositories.ts'
import { commonPageSize, listPage, listPageAt } from '../host/pages.ts'
import { cloudRepositoryRoute, toRepositoryName } from '../host/routes.ts'
import { toBitbucketAccount, toBitbucketRef, toBitbucketRepository } from '../model/cloud-records.ts'
import type { BitbucketRepository, BitbucketUser, BitbucketWorkspace } from '../model/cloud-wire.ts'
import type { Connect } from './connection.ts'

/**
 * The order matters: getAllReposForWorkspaceWithPermissions takes the first role under which it
 * meets a repository as the highest one.
 */
const rolesHighestFirst: readonly BitbucketRole[] = ['admin', 'contributor', 'member']

/** The permissions that a word stands for: a role in a workspace, or a permission on a repository. */
const toPermissions = (word: string): RepositoryPermissions => ({
  canPush: ['admin', 'contributor', 'write'].includes(word),
  canCreateWebhook: word === 'admin',
  isAdmin: word === 'admin',
})

type Options = ProviderRequestOptions | undefined
type Paged<Input = object> = Input & { page?: number }

/** Reads the user, their workspaces, and the repositories, refs and people in those. */
export function bitbucketDirectoryReads(connect: Connect) {
  // A named function rather than a method, since the listing with permissions below calls it for
  // each role, too.
  async function getReposForWorkspace(
    input: Paged<{ workspace: string; minimumRole?: BitbucketRole }>,
    options?: Options,
  ) {
    return connect(options).ask(repositoriesOf(input.workspace, { page: input.page, role: input.minimumRole }))
  }

  return {
    async getCurrentUser(_input: object, options?: Options) {
      return { data: toBitbucketAccount(await connect(options).get<BitbucketUser>('/user')) }
    },

    async getRepo(repository: RepositoryInput, options?: Options) {
      return { data: await connect(options).ask(oneRepository(toRepositoryName(repository))) }
    },

    getReposForWorkspace,

    /**
     * Lists the repositories of a workspace with the user's permissions. Bitbucket tells a role only by listing the
     * repository under it.
     */
    async getAllReposForWorkspaceWithPermissions(
      { workspace, minimumRole = 'member' }: { workspace: string; minimumRole?: BitbucketRole },
      options?: Options,
    ): Promise<ProviderPage<ProviderRepositoryRecord[]>> {
      // The highest role found so far, by the repository's id.
      const roles = new Map<string, BitbucketRole>()
      let repositories: ProviderRepositoryRecord[] = []
      let isPartial = false
      // Goes from admin down to the minimum role. For "contributor" the index is 1, so slice(0, 2)
      // leaves admin and contributor.
      for (const role of rolesHighestFirst.slice(0, rolesHighestFirst.indexOf(minimumRole) + 1)) {
        const { data, stalled } = await readAllProviderPages((page?: number) =>
          getReposForWorkspace({ workspace, minimumRole: role, page }, options),
        )
        // A repository listed under admin turns up again under lower roles. Keeping the first
        // entry preserves admin; overwriting it would leave everyone with the lowest role.
        for (const { id } of data) if (!roles.has(id)) roles.set(id, role)
        // Only the last list is kept, the one for the minimum role. This relies on it including
        // the repositories of the higher roles.
        repositories = data
        // A higher role's list that was cut short counts as well, because a repository missing
        // from it can end up with too low a role.
        isPartial ||= stalled
      }
      // The last list's ids are all in the map by now, so the fallback to "member" merely
      // satisfies the type.
      return {
        data: repositories.map((each) => ({ ...each, permissions: toPermissions(roles.get(each.id) ?? 'member') })),
        ...(isPartial && { metadata: { completeness: 'partial' } }),
      }
    },

    async getReposForCurrentUser({ cursor }: { cursor?: string }, options?: Options) {
      // The cursor travels under the key "after", and listPageAt below must be given the same key
      // to find the next one.
      const query = { role: 'member', pagelen: commonPageSize, after: cursor }
      return connect(options).ask(listPageAt('/repositories', query, 'after', toBitbucketRepository))
    },

    async getBranches({ repo, page }: Paged<{ repo: RepositoryInput }>, options?: Options) {
      const route = `${cloudRepositoryRoute(toRepositoryName(repo))}/refs/branches`
      return connect(options).ask(listPage(route, { page, pagelen: commonPageSize }, toBitbucketRef))
    },

    async getTags({ repo, cursor }: { repo: RepositoryInput; cursor?: string }, options?: Options) {
      // Branches go by page number, but tags take their position as a text cursor, carried by the
      // key "page".
      const route = `${cloudRepositoryRoute(toRepositoryName(repo))}/refs/tags`
      return connect(options).ask(listPageAt(route, { pagelen: commonPageSize, page: cursor }, 'page', toBitbucketRef))
    },

    async getWorkspacesForCurrentUser({ page, administrator }: Paged<{ administrator?: boolean }>, options?: Options) {
      return connect(options).ask(listPage('/user/workspaces', { page, pagelen: 50, administrator }, toWorkspace))
    },

    async getWorkspacesForUser({ page }: Paged, options?: Options) {
      return connect(options).ask(listPage('/user/permissions/workspaces', { page, pagelen: 50 }, toWorkspace))
    },

    async getAccountsForWorkspace({ workspace, page }: Paged<{ workspace: string }>, options?: Options) {
      // A member entry wraps the account in `user`, so it is unwrapped before mapping.
      const toAccount = ({ user }: { user: BitbucketUser }) => toBitbucketAccount(user)
      return connect(options).ask(listPage(path`/workspaces/${workspace}/members`, { page, pagelen: 100 }, toAccount))
    },

    /** The user's permissions by the repository's id. */
    async getReposPermissionsForCurrentUser(
      { page }: Paged,
      options?: Options,
    ): Promise<ProviderPage<Record<string, RepositoryPermissions>>> {
      // Here the word is a repository permission: "write" gives canPush alone, "admin" gives all
      // three, and any word not known to toPermissions gives none.
      const toEntry = ({ repository, permission }: { repository: BitbucketRepository; permission: string }) =>
        [repository.uuid, toPermissions(permission)] as const
      const { data, pageInfo } = await connect(options).ask(
        listPage('/user/permissions/repositories', { page, pagelen: 100 }, toEntry),
      )
      // The record covers this page only, so a caller has to merge the pages. Should a repository
      // occur twice on one, its later entry wins.
      return { data: Object.fromEntries(data), pageInfo }
    },
  }
}

/**
 * Both workspace lists wrap the workspace in an outer entry, which is dropped here. A missing name
 * becomes null.
 */
function toWorkspace({ workspace: { uuid, slug, name } }: { workspace: BitbucketWorkspace }) {
  return { id: uuid, slug, name: name ?? null }
}
