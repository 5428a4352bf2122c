/*
 * Finds the repository scope and number of a pull request in a web address by working outward from
 * its `_git` segment. The result is undefined unless a repository, the exact word `pullrequest`
 * and one more segment follow; that last segment is not checked for digits.
 */
import { rawSegments } from '#common/providers/addresses/base-urls.ts'
import { isAzureCloudHost } from '#common/providers/addresses/hosts.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { parseAzureRepoUrl } from '#common/providers/remotes/link-repos.ts'
import { decodedSegments } from '#backend/providers/clients/azure/model/addresses.ts'
import type { PullRequestUrlMatch } from '../git-host/hook-types.ts'

/**
 * Reads the address of a pull request. On a server, `ownerAndRepo` is the collection and the project, because numbers
 * count through a collection.
 */
export function parseAzurePullRequestUrl(address: string, provider: IntegrationId): PullRequestUrlMatch | undefined {
  const url = URL.parse(address)
  const segments = decodedSegments(url?.pathname ?? '')
  const at = segments.findIndex((segment) => segment.toLowerCase() === '_git')
  const [repository, word, prNumber] = segments.slice(at + 1)
  if (!url || at < 0 || word !== 'pullrequest' || !prNumber) return undefined

  if (isAzureCloudHost(url.hostname)) {
    const parsed = parseAzureRepoUrl([url.origin, ...rawSegments(url.pathname).slice(0, at + 2)].join('/'))
    return parsed && { ownerAndRepo: `${parsed.owner}/${parsed.repoName}`, prNumber, provider }
  }
  if (at === 0) return undefined
  // One segment before `_git` means the project was left out and shares the repository's name, so
  // `/Coll/_git/Repo` gives `Coll/Repo`. Otherwise the nearest two count:
  // `/tfs/Coll/Proj/_git/Repo` gives `Coll/Proj`.
  return {
    ownerAndRepo: (at === 1 ? [segments[0], repository] : segments.slice(at - 2, at)).join('/'),
    prNumber,
    provider,
  }
}
