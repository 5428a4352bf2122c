/*
 * Recognises pull request addresses by their path and takes the repository and number from them,
 * while an address that does not fit gives undefined.
 */
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { PullRequestUrlMatch } from '../git-host/hook-types.ts'

export function parseBitbucketCloudPullRequestUrl(
  address: string,
  provider: IntegrationId,
): PullRequestUrlMatch | undefined {
  // Without this check, `/projects/AB/repos/web/pull-requests/7` would match below with
  // `repos/web` as its owner and repository.
  if (/\/(?:projects|users)\/[^/]+\/repos\/[^/]+/i.test(address)) return undefined
  const [, ownerAndRepo, prNumber] = /\/([^/]+\/[^/]+)\/pull-requests\/(\d+)/.exec(address) ?? []
  return ownerAndRepo && prNumber ? { ownerAndRepo, prNumber, provider } : undefined
}

/** Reads the address of a pull request. A personal repository's project key is the user's name after a tilde. */
export function parseBitbucketServerPullRequestUrl(
  address: string,
  provider: IntegrationId,
): PullRequestUrlMatch | undefined {
  const [, kind, key, slug, prNumber] =
    /\/(projects|users)\/([^/]+)\/repos\/([^/]+)\/pull-requests\/(\d+)/i.exec(address) ?? []
  if (!kind || !prNumber) return undefined
  // `/users/ada/repos/web/pull-requests/7` gives `~ada/web`, and
  // `/projects/AB/repos/web/pull-requests/7` gives `AB/web`.
  return { ownerAndRepo: `${kind.toLowerCase() === 'users' ? '~' : ''}${key}/${slug}`, prNumber, provider }
}
