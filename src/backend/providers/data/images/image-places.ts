/**
 * Finds the address from which an image in an item is fetched with the token. Images from any other source are never
 * requested.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import { pathSegments } from '#common/providers/addresses/base-urls.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { writeRequest } from '#backend/providers/clients/github/host/routes.ts'
import { resolveApiRootForPath } from '#backend/providers/integrations/credentials/item-paths.ts'
import { liesWithin, type ApiRequest } from '../comments/api-requests.ts'
import type { GitHubTarget, JiraTarget } from '../comments/item-targets.ts'

export interface ImagePlace {
  address: string
  /** The base address. The token is kept only for redirects within it. */
  base: string
}

export function gitHubImagePlace({ url, owner, repo }: GitHubTarget, src: string): ImagePlace | undefined {
  const source = URL.parse(src, url.href)
  const isCloud = url.hostname === 'github.com'
  const bases = [
    ...['user-attachments', `${owner}/${repo}/assets`, `${owner}/${repo}/raw`].map((part) => `${url.origin}/${part}`),
    ...(isCloud
      ? [`https://raw.githubusercontent.com/${owner}/${repo}`]
      : [`${url.origin}/storage/user`, `https://media.${url.host}/user`]),
  ]
  const base = source && bases.find((candidate) => liesWithin(source, candidate))
  return base ? { address: source.href, base } : undefined
}

const signedImages = /https:\/\/private-user-images\.githubusercontent\.com\/[^\s"<>]+/g

/**
 * The signed address of an attachment on github.com, which needs no token; GitHub accepts only some kinds of token for
 * private attachments. It stands in the rendered text of the item or comment.
 */
export async function signedGitHubImage(
  { url, owner, repo, number }: GitHubTarget,
  src: string,
  commentId: unknown,
  request: ApiRequest,
): Promise<string | undefined> {
  const fileId = /\/assets\/(?:\d+\/)?([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/.exec(
    URL.parse(src, url.href)?.pathname ?? '',
  )?.[1]
  if (url.hostname !== 'github.com' || !fileId) return undefined
  const isComment = typeof commentId === 'string' && /^\d+$/.test(commentId)
  const item = isComment
    ? writeRequest('GET /repos/{owner}/{repo}/issues/comments/{comment_id}', {
        owner,
        repo,
        comment_id: Number(commentId),
      })
    : writeRequest('GET /repos/{owner}/{repo}/issues/{issue_number}', { owner, repo, issue_number: Number(number) })
  const { json } = await request(item.path)
  return textOf(recordOf(json)?.body_html)
    ?.match(signedImages)
    ?.map((address) => address.replaceAll('&amp;', '&'))
    .find((address) => new URL(address).pathname.includes(fileId))
}

/** The address of an upload in GitLab's API. Its web address accepts no token. */
export function gitLabImagePlace(url: URL, projectPath: string, domain: string | undefined, src: string) {
  const [root, source] = [resolveApiRootForPath(url, projectPath, domain), URL.parse(src, `${url.origin}/`)]
  const segments = source?.origin === url.origin ? pathSegments(source.pathname) : undefined
  const [marker, secret = '', name] = segments?.slice(-3) ?? []
  if (!root || !segments || marker !== 'uploads' || !/^[\da-f]{10,64}$/i.test(secret) || !name) return undefined
  const before = segments.slice(0, -3).join('/')
  const ownPath = pathSegments(projectPath)?.join('/')
  const project = before === '' || before === ownPath ? root.path : /(?:^|\/)-\/project\/(\d+)$/.exec(before)?.[1]
  const base = `${root.apiRoot}/api/v4`
  return project ? { base, address: `${base}/${path`projects/${project}/uploads/${secret}/${name}`}` } : undefined
}

/** The address of a Jira attachment. Wiki markup names an attachment of the issue by its file name alone. */
export async function jiraImagePlace(target: JiraTarget, apiBase: string, request: ApiRequest, src: string) {
  const source = URL.parse(src, `${target.base}/`)
  const onSite = source && liesWithin(source, target.base) ? source.pathname : ''
  let id = /\/(?:secure\/(?:attachment|thumbnail)|rest\/api\/\d\/attachment\/content)\/(\d+)/.exec(onSite)?.[1]
  const name = pathSegments(onSite)?.at(-1) ?? ''
  if (!id && !src.includes('/')) {
    const { json } = await request(`/${path`rest/api/2/issue/${target.key}`}?fields=attachment`)
    const attachments = [recordOf(recordOf(json)?.fields)?.attachment].flat().map(recordOf)
    id = textOf(attachments.findLast((each) => each?.filename === src || each?.filename === name)?.id)
  }
  if (!id) return undefined
  const isCloud = new URL(apiBase).origin !== target.url.origin
  const address = isCloud ? path`rest/api/2/attachment/content/${id}` : path`secure/attachment/${id}/${name || id}`
  return { base: apiBase, address: `${apiBase}/${address}` }
}

const azureAttachment = /\/_apis\/(wit|git\/repositories\/[^/]+\/pullRequests\/\d+)\/attachments\/[^/]+$/i

/**
 * The address of an attachment on Azure DevOps. It names the project by its id, so only the organization or
 * installation is compared.
 */
export function azureImagePlace(base: string, src: string): ImagePlace | undefined {
  const source = URL.parse(src, `${base}/`)
  return source && liesWithin(source, base) && azureAttachment.test(source.pathname)
    ? { address: source.href, base }
    : undefined
}
