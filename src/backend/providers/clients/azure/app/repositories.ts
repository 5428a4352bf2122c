/*
 * Looks up a repository's metadata, its default branch and the author of a commit. Each lookup
 * passes its failures to `nothingUnlessRefused`, so callers get undefined for most errors but
 * still see an authentication error. Metadata and default branch come from the same kind of
 * repository request, which is sent anew for each call because nothing is cached here.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import { type Account, toProviderReference } from '#common/providers/models/item-parts.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import type { DefaultBranch, RepositoryMetadata } from '#backend/providers/integrations/git-host/hook-types.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { AuthenticationError, ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import { shortRefName } from '../model/pull-request-rules.ts'
import type { AzureCommit, AzureRepository } from '../model/wire.ts'
import { getRepoApiUrl } from '../rest/repository-address.ts'
import type { AzureCall, RestOfCall } from './call.ts'

/**
 * Answers nothing for a failed lookup of a repository, which only decorates what is shown. Only a refused token is a
 * failure.
 */
function nothingUnlessRefused(err: unknown): undefined {
  // Comes first, so that a refused token is thrown before any other case can turn it into
  // undefined.
  if (AuthenticationError.is(err)) throw err
  // Cancellations and missing repositories are expected outcomes and leave no trace in the log.
  // Anything else is logged, since the caller can't tell it from an empty answer.
  if (!isCancellation(err) && !ProviderNotFoundError.is(err)) Logger.warn(`AzureDevOps request failed: ${String(err)}`)
  return undefined
}

export function azureRepositoryLookups(restOf: RestOfCall) {
  // Handles no failure itself. A rejection from `requireResource` or from the request goes to the
  // caller's `catch`.
  async function getRepository(call: AzureCall, repo: RepositoryInput) {
    const rest = restOf(call)
    const url = getRepoApiUrl(rest, repo)
    const { apiVersion } = await rest.requireResource(repo.namespace, 'repositories', '7.1')
    // `includeParent=true` asks for the `parentRepository` that the metadata lookup needs for
    // forks.
    return rest.get<AzureRepository>(`${url}?includeParent=true&api-version=${apiVersion}`)
  }

  return {
    async getRepositoryMetadata(call: AzureCall, repo: RepositoryInput): Promise<RepositoryMetadata | undefined> {
      const repository = await getRepository(call, repo).catch(nothingUnlessRefused)
      if (!repository) return undefined
      // An absent `isFork` counts as false, and then no parent is reported.
      const { name, isFork = false, parentRepository: parent } = repository
      const owner = repo.namespace
      // A parent is given only for a fork whose parent has a name. It takes the fork's own
      // namespace as owner, and its project stays undefined if the answer has none.
      return {
        provider: toProviderReference(call.integration),
        owner,
        name,
        isFork,
        parent: isFork && parent?.name ? { owner, name: parent.name, project: parent.project?.name } : undefined,
      }
    },

    async getDefaultBranch(call: AzureCall, repo: RepositoryInput): Promise<DefaultBranch | undefined> {
      const branch = (await getRepository(call, repo).catch(nothingUnlessRefused))?.defaultBranch
      // Azure gives a full ref such as `refs/heads/main`, so the name is shortened first. A
      // repository without a default branch yields undefined.
      return branch ? { provider: toProviderReference(call.integration), name: shortRefName(branch) } : undefined
    },

    /** The author of a commit. Azure names them as git does, without an id. */
    async getAccountForCommit(call: AzureCall, repo: RepositoryInput, sha: string): Promise<Account | undefined> {
      const rest = restOf(call)
      const url = getRepoApiUrl(rest, repo) + path`/commits/${sha}`
      // The `?.` covers both an empty answer and a failure that was caught.
      const author = (await rest.get<AzureCommit | null>(url).catch(nothingUnlessRefused))?.author
      return (
        author && { provider: toProviderReference(call.integration), id: '', name: author.name, email: author.email }
      )
    },
  }
}
