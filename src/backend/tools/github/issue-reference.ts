/*
 * Reads an issue address from a web URL or from the short form owner/repo#12, together with the
 * optional host argument. A URL brings its own installation, and host may only confirm it; the
 * short form takes the installation from host. Whatever fits neither form is refused.
 */
import { parseGitHubIssueUrl, type GitHubIssueAddress } from '#common/providers/addresses/github-issue-url.ts'
import { cloudProviderOfHost, normalizeDomain, parseDomain, parseWebUrl } from '#common/providers/addresses/hosts.ts'
import { isGitHubNumber, isValidWriteRepository } from '#common/providers/write-checks.ts'
import { badArgument } from '../server/refusals.ts'

export const issueLabel = ({ owner, repo, number }: GitHubIssueAddress): string => `${owner}/${repo}#${number}`

/** The Enterprise Server that the argument `host` names. Undefined for GitHub's own service. */
export function installationOf(host: string | undefined): string | undefined {
  const text = host?.trim()
  if (!text) return undefined
  const url = parseDomain(text)
  if (!url) throw badArgument(`host "${text}" is not a host. Pass one like git.example.com, or leave it out.`)
  // GitHub's own service is expressed as undefined, like a missing host. Any other host is
  // returned as typed, apart from outer spaces.
  return cloudProviderOfHost(url.host) === 'github' ? undefined : text
}

export function parseIssueReference(reference: string, host: string | undefined): GitHubIssueAddress {
  const text = reference.trim()
  const url = parseWebUrl(text)
  if (url) {
    const cloud = cloudProviderOfHost(url.host)
    // Another cloud provider is refused outright. A host that belongs to no known provider may be
    // an Enterprise Server, but not with a user name or password in the URL.
    if (cloud !== 'github' && (cloud || url.username || url.password)) {
      throw badArgument('Pass the issue URL on its GitHub installation.')
    }
    if (host?.trim() && normalizeDomain(host) !== normalizeDomain(url.origin)) {
      throw badArgument('host must match the host and port in the issue URL.')
    }
    const address = parseGitHubIssueUrl(text, cloud ? undefined : url.origin)
    if (address) return address
  } else {
    // For ada/app#12 this gives ada, app and 12. Without a match the names are empty and the
    // number is NaN, which leaves the checks below to refuse it.
    const [, owner = '', repo = '', digits] = /^([^/#]+)\/([^/#]+)#(\d+)$/.exec(text) ?? []
    const number = Number(digits)
    if (isValidWriteRepository({ owner, repo }) && isGitHubNumber(number)) {
      const domain = installationOf(host)
      return { owner, repo, number, ...(domain && { domain }) }
    }
  }
  throw badArgument(
    `"${text}" is not a GitHub issue. Pass its URL or owner/repo#12 with the installation host for GitHub Enterprise Server.`,
  )
}
