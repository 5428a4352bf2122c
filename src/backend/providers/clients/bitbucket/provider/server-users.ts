/*
 * Finds out whose token a connection uses, and reads accounts and permissions. The identity comes
 * from the headers of an answer and is then matched with the user search, either to get the full
 * account or to confirm that a given login is the user's own. The other reads turn permission
 * entries into push and webhook rights, and page through the people of a project.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type { ProviderAccountRecord, ProviderPage, RepositoryPermissions } from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { statusOfFailure } from '#backend/providers/clients/core/classify-failure.ts'
import { ProviderArgumentError } from '#backend/providers/clients/core/errors.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { serverRepositoryRoute, toRepositoryName } from '../host/routes.ts'
import { toServerAccount } from '../model/server-records.ts'
import type { ServerPage, ServerUser } from '../model/server-wire.ts'
import type { BitbucketConnection, Connect } from './connection.ts'

const userSearchLimit = 1000

type Options = ProviderRequestOptions | undefined

/**
 * The user in the headers of an answer. The server has no address for the current user, but names them in every answer.
 */
function authenticatedUserOf(headers: unknown): { id: number | undefined; name: string | undefined } {
  const id = textOf(recordOf(headers)?.['x-auserid'])
  const name = textOf(recordOf(headers)?.['x-ausername'])
  // An id that isn't all digits counts as absent. In the name, `jane%40home+office` becomes
  // `jane@home office`.
  return {
    id: id && /^\d+$/.test(id) ? Number(id) : undefined,
    // Encoded as a form value is.
    name: name && (new URLSearchParams(`name=${name}`).get('name') ?? undefined),
  }
}

/** The user name that the server connected with the token of a refused request. */
export function refusedUserNameOf(failure: unknown): string {
  // A failure without a response, or a response without the name header, gives `anonymous`.
  return authenticatedUserOf(recordOf(recordOf(failure)?.response)?.headers).name ?? 'anonymous'
}

/**
 * Walks through the user search until a name equals the login, then compares that user's id with
 * the id in the headers of the same answer. It returns only if they agree.
 */
export async function assertAuthenticatedUser(connection: BitbucketConnection, login: string): Promise<void> {
  for (let start = 0; ;) {
    const route = withQuery('/users', { filter: login, limit: userSearchLimit, start })
    const { body, headers } = await connection.request<ServerPage<ServerUser>>(route)
    const { id } = authenticatedUserOf(headers)
    // Must stay before the comparison below: if the login isn't on the page and the id is missing,
    // both sides would be undefined and the check would pass.
    if (id === undefined) throw new Error('Bitbucket Server did not report the authenticated user')
    const user = body.values.find(({ name }) => namesEqual(name, login))
    if (user?.id === id) return
    // A user with this name but another id settles the matter, so no further page is read.
    if (user || body.isLastPage) break
    const next = body.nextPageStart
    // The offset must grow and the page must hold rows, or the loop might never end. At start
    // 1000, a next offset of 1000 throws.
    if (typeof next !== 'number' || next <= start || body.values.length === 0) {
      throw new Error(
        `Bitbucket Server returned nextPageStart ${next} for start ${start}; the user search cannot advance`,
      )
    }
    start = next
  }
  throw new ProviderArgumentError(
    'bitbucketServer',
    `Bitbucket Server can only filter the dashboard by the authenticated user's reviews, and "reviewerLogin" "${login}" isn't the authenticated user.`,
  )
}

export function bitbucketServerUserReads(connect: Connect) {
  return {
    async getCurrentUser(_input: object, options?: Options): Promise<ProviderPage<ProviderAccountRecord>> {
      const connection = connect(options)
      // Only the headers of this answer matter; the users in it are ignored.
      const { id, name } = authenticatedUserOf((await connection.request('/users?limit=2')).headers)
      // The filter matches parts of names, so in a large company the user need not be among the first 25.
      const route = withQuery('/users', { filter: name, avatarSize: 64, limit: userSearchLimit })
      // If the id is known, it alone decides. Otherwise the name from the headers may equal the
      // user's name, email address or slug; without either, nobody matches and the read fails.
      const user = (await connection.get<ServerPage<ServerUser>>(route)).values.find((each) =>
        id === undefined ? name && [each.name, each.emailAddress, each.slug].includes(name) : each.id === id,
      )
      if (!user) throw new Error('Could not find current Bitbucket Server user')
      return { data: toServerAccount(user) }
    },

    async getRepoPermissionsForUsername(
      { repo, username }: { repo: RepositoryInput; username: string },
      options?: Options,
    ): Promise<ProviderPage<RepositoryPermissions>> {
      const route = `${serverRepositoryRoute(toRepositoryName(repo))}/permissions/search`
      const entries = await connect(options)
        .get<ServerPage<{ user?: ServerUser; permission: string }>>(withQuery(route, { filterText: username }))
        .then(
          ({ values }) => values,
          // The server answers 401 to who may not see the permissions.
          (err: unknown) => (statusOfFailure(err) === 401 ? [] : Promise.reject(err)),
        )
      // The search also finds people whose names only contain this one.
      const words = entries.filter(({ user }) => namesEqual(user?.name, username)).map(({ permission }) => permission)
      // A user can have several entries, and the strongest one counts. `REPO_ADMIN` gives all
      // three rights, `REPO_WRITE` only `canPush`, and no entry, as after a 401, gives none.
      const isAdmin = words.some((word) => word.endsWith('ADMIN'))
      return {
        data: { canPush: isAdmin || words.some((word) => word.endsWith('WRITE')), canCreateWebhook: isAdmin, isAdmin },
      }
    },

    /** The people of a project. `page` is an offset. */
    async getAccountsForProject(
      { project, page = 0 }: { project: string; page?: number },
      options?: Options,
    ): Promise<ProviderPage<ProviderAccountRecord[]>> {
      const route = withQuery(path`/projects/${project}/permissions/users`, { start: page, limit: 50 })
      const { values, start } = await connect(options).get<ServerPage<{ user: ServerUser }>>(route)
      // Only an empty page ends the list. With 70 people, the offsets are 0, 50 and 70, and the
      // last of these reads returns no next page.
      const hasNextPage = values.length > 0
      return {
        data: values.map(({ user }) => toServerAccount(user)),
        pageInfo: { hasNextPage, nextPage: hasNextPage ? start + values.length : null },
      }
    },
  }
}
