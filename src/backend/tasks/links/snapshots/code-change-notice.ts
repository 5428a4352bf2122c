/** Reads the line on its error output with which an agent's program says that it has published a pull request. */
import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import { decodeSegment } from '#common/providers/addresses/base-urls.ts'
import { isAzureCloudHost, normalizeHost } from '#common/providers/addresses/hosts.ts'
import { parseInstallationItemUrl } from '#common/providers/addresses/item-urls.ts'
import { providerIds, type ProviderId } from '#common/providers/provider-ids.ts'
import { parseHttpRemote, type LinkRemote } from '#common/providers/remotes/link-hosts.ts'
import { linkMatchesRepo } from '#common/providers/remotes/link-matching.ts'
import { joinOwnerAndProject, normalizeLinkRepo } from '#common/providers/remotes/link-repos.ts'

export interface CodeChangePublished {
  provider: ProviderId
  url: string
  /** The repository as `owner/name`; the owner may contain further slashes. */
  repo: string
  identifier: string
}

const noticeMarker = 'Unexpected case: '

const filled = z.string().min(1)
const noticeSchema = z.object({
  type: z.literal('system'),
  subtype: z.literal('code_change_published'),
  provider: z.enum(providerIds),
  url: filled,
  repo: filled,
  identifier: filled,
})

export function parseCodeChangePublished(line: string): CodeChangePublished | undefined {
  const at = line.indexOf(noticeMarker)
  const parsed = at < 0 ? undefined : noticeSchema.safeParse(parseJson(line.slice(at + noticeMarker.length))).data
  if (!parsed) return undefined
  const { provider, url, repo, identifier } = parsed
  const notice = { provider, url, repo, identifier }
  return validatePublishedPrUrl(notice) && notice
}

function repositoryOf({ provider, repo }: CodeChangePublished): { path: string; owner: string; name: string } {
  const path = repo.replace(/^\/+|\/+$/g, '').toLowerCase()
  const slash = path.lastIndexOf('/')
  const { owner } = normalizeLinkRepo({ owner: path.slice(0, Math.max(slash, 0)) }, provider)
  return { path, owner, name: path.slice(slash + 1) }
}

const comparablePath = (url: URL) => decodeSegment(url.pathname)?.replace(/\/+$/, '').toLowerCase()

/** The address in a notice, if it is that of the pull request which the notice names. */
function validatePublishedPrUrl(notice: CodeChangePublished): URL | undefined {
  const url = parseHttpRemote(notice.url)
  return url && namesPullRequest(url, notice) ? url : undefined
}

function namesPullRequest(url: URL, notice: CodeChangePublished): boolean {
  const { provider } = notice
  const { path: repo, owner, name } = repositoryOf(notice)
  const [host, path, identifier] = [normalizeHost(url.hostname), comparablePath(url), notice.identifier.toLowerCase()]
  switch (provider) {
    case 'github':
    case 'githubEnterprise':
      return (host === 'github.com') === (provider === 'github') && path === `/${repo}/pull/${identifier}`
    case 'gitlab':
    case 'gitlabSelfHosted':
      return (host === 'gitlab.com') === (provider === 'gitlab') && path === `/${repo}/-/merge_requests/${identifier}`
    case 'bitbucket':
      return host === 'bitbucket.org' && path === `/${repo}/pull-requests/${identifier}`
    case 'azure':
      return isAzureCloudHost(host) && path?.endsWith(`/_git/${name}/pullrequest/${identifier}`) === true
    case 'bitbucketServer':
    case 'azureDevopsServer': {
      const item = parseInstallationItemUrl(url.href, provider)
      return (
        item?.kind === 'pr' &&
        item.identifier === identifier &&
        item.repo?.toLowerCase() === name &&
        joinOwnerAndProject(item.owner ?? '', item.project).toLowerCase() === owner &&
        comparablePath(new URL(item.canonicalUrl)) === path
      )
    }
    default:
      return false
  }
}

export function remoteMatchesPublishedPr(remote: LinkRemote, notice: CodeChangePublished): boolean {
  const { owner, name } = repositoryOf(notice)
  if (!owner || !remote.owner || !remote.repoName || !remote.host || !validatePublishedPrUrl(notice)) return false
  return linkMatchesRepo({ url: notice.url, repoOwner: owner, repoName: name }, [remote], notice.provider)
}
