/*
 * Finds the pull request and the author of a Bitbucket Cloud commit. The pull request lookup
 * separates a commit without a pull request from a missing app, an unfinished index and an unknown
 * commit, each of which has its own error. It remembers which repositories have answered and which
 * workspaces were notified, for as long as the lookups exist. The author lookup keeps no state and
 * answers undefined when its request fails.
 */
import { type Account, toProviderReference } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { ProviderClientError, ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import { tokenFingerprint, type TokenWithInfo } from '#backend/providers/clients/core/token.ts'
import { localizeMessage } from '#backend/providers/clients/foundation/localize-message.ts'
import type { NoticeHooks } from '#backend/providers/clients/frame/context.ts'
import { pullRequestOfCommit } from '../host/cloud-pull-requests.ts'
import { authorOfCommit } from '../host/cloud-repositories.ts'
import type { RepositoryName } from '../host/routes.ts'
import { toCloudPullRequest } from '../model/cloud-models.ts'
import { bitbucketSiteUrl } from '../model/cloud-records.ts'
import { type Ask, type BitbucketCall, logAndAnswerNothing } from './call.ts'

class BitbucketCommitPullRequestsUnindexedError extends Error {
  override readonly name = 'BitbucketCommitPullRequestsUnindexedError'

  constructor({ owner, repo }: RepositoryName) {
    super(`Bitbucket is still indexing the pull requests of ${owner}/${repo}`)
  }
}

/**
 * The workspace lacks the app that finds the pull requests of commits. Bitbucket installs it when somebody opens "Pull
 * requests" on a commit's page, to which `commitUrl` leads.
 */
export class BitbucketCommitLinksAppMissingError extends Error {
  override readonly name = 'BitbucketCommitLinksAppMissingError'
  readonly commitUrl: string

  constructor(owner: string, commitUrl: string) {
    super(localizeMessage('providerRequest.commitLinksAppMissing', { owner, url: commitUrl }))
    this.commitUrl = commitUrl
  }
}

/**
 * Thrown for a 404 that can't be read as a plain "no pull request". `original` keeps the
 * provider's error for callers that need its details.
 */
export class BitbucketCommitNotFoundError extends Error {
  override readonly name = 'BitbucketCommitNotFoundError'
  readonly original: Error

  constructor({ owner, repo }: RepositoryName, original: Error) {
    super(`Bitbucket has no such commit in ${owner}/${repo}, or no such repository`)
    this.original = original
  }
}

/**
 * The message decides, since both kinds of error also occur for other reasons.
 */
const lacksCommitLinksApp = (err: unknown) =>
  (ProviderClientError.is(err) || ProviderNotFoundError.is(err)) && /invalid or unknown installation/i.test(err.message)

export function cloudCommitLookups(ask: Ask, notices: NoticeHooks) {
  const indexedRepositories = new Set<string>()
  const notifiedWorkspaces = new Set<string>()

  // The token is part of the key, so one token's success says nothing about another's access.
  // Lower case makes `Acme/App` and `acme/app` the same repository.
  const keyOf = (session: TokenWithInfo, { owner, repo }: RepositoryName) =>
    `${tokenFingerprint(session.accessToken)}:${owner}/${repo}`.toLowerCase()

  /**
   * Whether a lookup in the repository has succeeded before. A 404 then means that the commit is unknown, and not that
   * the repository isn't indexed.
   */
  const isRepositoryIndexed = (session: TokenWithInfo, repository: RepositoryName) =>
    indexedRepositories.has(keyOf(session, repository))

  /** Tells the person once for each workspace that the app is missing. */
  function notifyCommitLinksAppMissing(owner: string, commitUrl: string): void {
    if (notifiedWorkspaces.has(owner.toLowerCase())) return
    notifiedWorkspaces.add(owner.toLowerCase())
    notices.onError(localizeMessage('providerRequest.commitLinksAppMissing', { owner, url: commitUrl }))
  }

  return {
    isRepositoryIndexed,
    notifyCommitLinksAppMissing,

    async getPullRequestForCommit(
      call: BitbucketCall,
      repository: RepositoryName,
      sha: string,
    ): Promise<PullRequest | undefined> {
      const { owner, repo } = repository
      let latest
      try {
        latest = await ask(call, pullRequestOfCommit(repository, sha))
      } catch (err) {
        // Checked before the general 404 case, because a missing app can arrive as a not-found
        // error, too.
        if (lacksCommitLinksApp(err)) {
          const commitUrl = bitbucketSiteUrl + path`/${owner}/${repo}/commits/${sha}`
          // A call that defers failures gets the error without a notice. Its caller can still give
          // one through `notifyCommitLinksAppMissing`.
          if (!call.deferFailure) notifyCommitLinksAppMissing(owner, commitUrl)
          throw new BitbucketCommitLinksAppMissingError(owner, commitUrl)
        }
        if (!ProviderNotFoundError.is(err)) throw err
        // With `deferFailure` a 404 is thrown even for an indexed repository, and the caller can
        // ask `isRepositoryIndexed` itself.
        if (!call.deferFailure && isRepositoryIndexed(call.session, repository)) return undefined
        throw new BitbucketCommitNotFoundError(repository, err)
      }
      // Undefined means that the index isn't ready, while another empty value means that the
      // commit has no pull request. The repository is remembered only after this check; otherwise
      // a later 404 would be taken for a definite answer.
      if (latest === undefined) throw new BitbucketCommitPullRequestsUnindexedError(repository)
      indexedRepositories.add(keyOf(call.session, repository))
      return latest ? toCloudPullRequest(latest, call.integration, { projection: 'point' }) : undefined
    },

    /** The author of a commit. The id is empty when the address belongs to no account. */
    async getAccountForCommit(
      call: BitbucketCall,
      repository: RepositoryName,
      sha: string,
    ): Promise<Account | undefined> {
      // A failure gives undefined here, and it is logged unless it is a cancellation or a
      // not-found error.
      const author = await ask(call, authorOfCommit(repository, sha)).catch(logAndAnswerNothing)
      if (!author) return undefined
      const { raw = '', user } = author
      // `Old Bot <address>` gives the name with a trailing space, which is trimmed below, and the
      // address. Text without angle brackets doesn't match, so all of it becomes the name and the
      // email stays undefined.
      const [, name = raw, email] = /^([^<]*)<([^<>]*)>/.exec(raw) ?? []
      // The account id and username are set only when both are known. The account's display name
      // goes before the name in the commit, and a blank commit name becomes undefined.
      return {
        provider: toProviderReference(call.integration),
        ...(user?.account_id && user.nickname ? { id: user.account_id, username: user.nickname } : { id: '' }),
        name: user?.display_name ?? (name.trim() || undefined),
        email,
        avatarUrl: user?.links?.avatar?.href,
      }
    },
  }
}
