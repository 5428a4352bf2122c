import { pathSegments } from './base-urls.ts'
import { cloudProviderOfHost, parseWebUrl } from './hosts.ts'

const itemLists = new Set(['issues', 'pull', 'pulls', 'pull-requests', 'merge_requests', 'work_items'])

/** Whether a repository on this host is always `owner/name`, whatever follows. Elsewhere it may lie deeper. */
const hasTwoNames = (host: string): boolean => ['github', 'bitbucket'].includes(cloudProviderOfHost(host) ?? '')

/** The repository to which a page of a git host belongs, such as that of an issue. */
export function repoPathFromWebAddress(text: string): string | undefined {
  const address = text.trim()
  const url = parseWebUrl(/^https?:\/\//i.test(address) ? address : `https://${address}`)
  const [path = '', subPage] = url?.pathname.split('/-/') ?? []
  const pieces = pathSegments(path)
  if (!url || !pieces) return undefined
  // What stands before the mark of a sub-page is the repository, whatever it is called.
  const list =
    subPage === undefined
      ? pieces.findLastIndex((piece, at) => itemLists.has(piece) && /^\d*$/.test(pieces[at + 1] ?? ''))
      : -1
  const repository = list < 0 ? pieces : pieces.slice(0, list)
  if (repository.length < 2) return undefined
  return (hasTwoNames(url.host) ? repository.slice(0, 2) : repository).join('/')
}

/**
 * Finds the repository before a mark that stands behind it on any host: `_git` of Azure DevOps, and the files of
 * Forgejo and GitHub.
 */
const markedRepository = /^(?:.*?\/_git\/[^/]+|\/[^/]+\/[^/]+(?=\/(?:src\/(?:branch|commit|tag)|tree|blob)\/))/

/** Bitbucket Data Center shows a repository at one address and lets git clone it from another. */
const dataCenterPage = /^(.*)\/(?:projects\/([^/]+)|users\/([^/]+))\/repos\/([^/]+)/

/** The address to clone from, for somebody who has copied that of a page from their browser. */
export function cloneAddressOf(text: string): string {
  const url = /^https?:\/\//i.test(text) && !/\.git\/*$/i.test(text) ? parseWebUrl(text) : undefined
  if (!url) return text
  const [, base, project, user, name] = dataCenterPage.exec(url.pathname) ?? []
  if (name) return `${url.origin}${base}/scm/${(project ?? `~${user}`).toLowerCase()}/${name}.git`
  const marked = markedRepository.exec(url.pathname)?.[0]
  if (marked) return url.origin + marked
  const path = repoPathFromWebAddress(text)
  // Elsewhere, what follows a question mark may belong to the repository.
  const isPage = cloudProviderOfHost(url.host) !== undefined || url.pathname.startsWith(`/${path}/`)
  return path && isPage ? `${url.origin}/${path}` : text
}
