/*
 * Reads owner, repository and number out of a GitHub issue's web address. The host is checked
 * first, then the path is parsed and its parts are validated, and a failure at either stage gives
 * undefined.
 */
import { normalizeHost, parseDomain, parseWebUrl } from './hosts.ts'
import { parseProviderItemUrl } from './item-urls.ts'

export interface GitHubIssueAddress {
  owner: string
  repo: string
  number: number
  /** The origin of a GitHub Enterprise installation. */
  domain?: string
}

const isName = (name: string) => /^[\w.-]+$/.test(name) && !/^\.\.?$/.test(name)
const largestIssueNumber = 2 ** 31 - 1

/** An issue on the public GitHub, or with `domain` on that installation. */
export function parseGitHubIssueUrl(link: string, domain?: string): GitHubIssueAddress | undefined {
  const url = parseWebUrl(link)
  if (!url || (domain ? url.origin !== parseDomain(domain)?.origin : normalizeHost(url.host) !== 'github.com')) {
    return undefined
  }
  const { kind, owner = '', repo = '', identifier } = parseProviderItemUrl(url, domain ? 'githubEnterprise' : 'github')
  const number = Number(identifier)
  // A missing identifier becomes NaN, which fails both comparisons, so the negated range refuses
  // it along with 0 and numbers above 2147483647.
  if (kind !== 'issue' || !isName(owner) || !isName(repo) || !(number > 0 && number <= largestIssueNumber)) {
    return undefined
  }
  return { owner, repo, number, ...(domain && { domain: url.origin }) }
}
