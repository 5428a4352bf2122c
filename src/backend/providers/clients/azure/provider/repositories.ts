/*
 * Reads Azure Repos data and converts it to the provider-neutral records: repositories, refs,
 * merge bases, file contents and the user's permissions. Each read makes a REST context from its
 * options, builds an address under the repository or the collection, and wraps the converted
 * answer in a page. Repository reads share one conversion, and the project and organization lists
 * share one request function. Only refs are paged, with the server's continuation token as the
 * cursor.
 */
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  ProviderPage,
  ProviderRefRecord,
  ProviderRepositoryRecord,
  RepositoryPermissions,
} from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import { shortRefName } from '../model/pull-request-rules.ts'
import type { AzureList, AzureRepository } from '../model/wire.ts'
import type { CreateRestContext } from '../rest/rest-context.ts'
import { commonPageSize, readContinuedPage } from './continuation.ts'
import { getRepoApiUrl, requireProject } from '../rest/repository-address.ts'

const gitSecurityNamespace = '2e9eb7ed-3c0a-47d4-87c1-0ffdd275fd87'

/**
 * Rights by the bits of Azure's permissions: contribute; then rename, manage policies, remove others' locks and manage
 * permissions.
 */
const rightsByPermissionBit = new Map<number, (keyof RepositoryPermissions)[]>([
  [4, ['canPush', 'canCreateWebhook']],
  [1024, ['isAdmin']],
  [2048, ['isAdmin']],
  [4096, ['isAdmin']],
  [8192, ['isAdmin']],
])

/**
 * The namespace comes from the caller and is given to the parent as well as to the repository.
 * Absent optional fields become null, or false for `isFork`. Permissions stay null because
 * `getPermissionsForRepos` reads them separately.
 */
function toRepositoryRecord(repository: AzureRepository, namespace: string): ProviderRepositoryRecord {
  const { parentRepository: parent, defaultBranch } = repository
  const record: ProviderRepositoryRecord = {
    id: repository.id,
    name: repository.name,
    namespace,
    project: repository.project.name,
    webUrl: repository.webUrl ?? null,
    httpsUrl: repository.remoteUrl ?? null,
    sshUrl: repository.sshUrl ?? null,
    defaultBranch: defaultBranch ? { name: shortRefName(defaultBranch) } : null,
    isFork: repository.isFork ?? false,
    parent: parent?.name ? { namespace, name: parent.name, project: parent.project?.name } : null,
    permissions: null,
  }
  // The record is a new object, so the wire object it was built from is handed over to carry its
  // read provenance across.
  return carryReadProvenance(record, repository)
}

export function azureRepositoryReads(createRestApiContext: CreateRestContext) {
  // A project adds one segment before `/_apis/git/repositories`; without one, the same request
  // covers the whole collection.
  async function listRepositories(
    { namespace, project }: { namespace: string; project?: string },
    options?: ProviderRequestOptions,
  ): Promise<ProviderPage<ProviderRepositoryRecord[]>> {
    const rest = createRestApiContext(options)
    const place = rest.collectionUrl(namespace) + (project ? path`/${project}` : '')
    const { value } = await rest.get<AzureList<AzureRepository>>(`${place}/_apis/git/repositories`)
    return { data: value.map((repository) => toRepositoryRecord(repository, namespace)) }
  }

  return {
    async getRepo(
      repo: RepositoryInput,
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<ProviderRepositoryRecord>> {
      const rest = createRestApiContext(options)
      // The parent is requested explicitly here, as the record's `parent` is filled from
      // `parentRepository`.
      const repository = await rest.get<AzureRepository>(`${getRepoApiUrl(rest, repo)}?includeParent=true`)
      return { data: toRepositoryRecord(repository, repo.namespace) }
    },

    // Being async turns an error thrown by `requireProject` into a rejected promise, so callers
    // have one way to handle failures.
    getReposForAzureProject: async (
      input: { namespace: string; project?: string },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<ProviderRepositoryRecord[]>> =>
      listRepositories({ ...input, project: requireProject(input) }, options),

    getReposForAzureOrganization: ({ namespace }: { namespace: string }, options?: ProviderRequestOptions) =>
      listRepositories({ namespace }, options),

    /** Lists refs. `filter` is the beginning of their names after `refs/`, such as `heads/`. */
    async getRefs(
      filter: string,
      { repo, cursor }: { repo: RepositoryInput; cursor?: string },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<ProviderRefRecord[]>> {
      const rest = createRestApiContext(options)
      // The cursor is undefined for the first page; later calls must pass the one from the page
      // before, with the same filter.
      const query = { filter, $top: commonPageSize, continuationToken: cursor }
      const url = withQuery(`${getRepoApiUrl(rest, repo)}/refs`, query)
      // A ref in the answer is read for its name and object id alone, so both commit dates are
      // null.
      return readContinuedPage(rest, url, (ref: { name: string; objectId: string }) => ({
        name: shortRefName(ref.name),
        commit: { oid: ref.objectId, authoredDate: null, committedDate: null },
      }))
    },

    async getMergeBase(
      { repo, base, head }: { repo: RepositoryInput; base: string; head: string },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<string>> {
      const rest = createRestApiContext(options)
      const url = withQuery(getRepoApiUrl(rest, repo) + path`/commits/${base}/mergebases`, {
        otherCommitId: head,
        'api-version': '6.0-preview.1',
      })
      // Several merge bases can exist, and the first is taken. A missing list and an empty one
      // both end in the error below, so callers never get an undefined commit id.
      const [first] = (await rest.get<Partial<AzureList<{ commitId: string }>>>(url)).value ?? []
      if (!first) throw new Error('No merge base found between the specified commits.')
      return { data: first.commitId }
    },

    // `ref` must be a commit id: it is sent with version type `commit`, so a branch name wouldn't
    // be looked up as a branch.
    async getFileContents(
      input: { repo: RepositoryInput; path: string; ref: string },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<Blob>> {
      const rest = createRestApiContext(options)
      const url = withQuery(`${getRepoApiUrl(rest, input.repo)}/items`, {
        path: input.path,
        'versionDescriptor[version]': input.ref,
        'versionDescriptor[versionType]': 'commit',
        'api-version': '6.0',
      })
      // The Accept header asks for the file's raw bytes; the items endpoint can also answer with
      // JSON about the item.
      const { body } = await rest.request<BlobPart>({ url, headers: { Accept: 'application/octet-stream' } })
      return { data: new Blob([body]) }
    },

    /** The user's permissions, by the project's id, a slash and the repository's id. */
    async getPermissionsForRepos(
      { namespace, repos }: { namespace: string; repos: readonly { id: string; projectId: string }[] },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<Record<string, RepositoryPermissions>>> {
      const rest = createRestApiContext(options)
      // Asks about each bit separately, so that each gets its own answer. Two repositories with
      // five bits make ten evaluations in one request.
      const evaluations = repos.flatMap(({ id, projectId }) =>
        [...rightsByPermissionBit.keys()].map((bit) => ({
          securityNamespaceId: gitSecurityNamespace,
          token: `repoV2/${projectId}/${id}`,
          permissions: String(bit),
        })),
      )
      const answer = await rest.send<{
        evaluations: { token: string; permissions: number | string; value?: boolean }[]
      }>('POST', `${rest.collectionUrl(namespace)}/_apis/security/permissionevaluationbatch?api-version=6.0`, {
        alwaysAllowAdministrators: false,
        evaluations,
      })
      const data: Record<string, RepositoryPermissions> = {}
      for (const { token, permissions, value } of answer.evaluations) {
        // The token that was sent comes back with each evaluation, so results are matched by it
        // and not by their order. `repoV2/p1/r1` becomes the key `p1/r1`.
        const [, projectId, repositoryId] = token.split('/')
        // Rights start as true and are withdrawn by a denial, so `isAdmin` needs all four of its
        // bits. If only 2048 is denied, `isAdmin` becomes false while `canPush` stays true. A
        // repository that the answer doesn't mention gets no entry.
        const rights = (data[`${projectId}/${repositoryId}`] ??= {
          canPush: true,
          canCreateWebhook: true,
          isAdmin: true,
        })
        if (value !== false) continue
        // The bit may come back as a string, but the map's keys are numbers and `Map` doesn't
        // convert, so `'4'` would find nothing without `Number`.
        for (const right of rightsByPermissionBit.get(Number(permissions)) ?? []) rights[right] = false
      }
      return { data }
    },
  }
}
