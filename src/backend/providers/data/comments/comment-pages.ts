/** Finds the newest comments in each provider's list of comments. */
import { z } from 'zod'
import { recordOf, recordsOf, type JsonRecord } from '#common/json/read.ts'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import type { IssueComment } from '#common/providers/item-texts.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { readNewestComments } from '#backend/providers/clients/github/host/items.ts'
import type { Found } from '#backend/providers/clients/github/host/read.ts'
import { writeRequest } from '#backend/providers/clients/github/host/routes.ts'
import { linkedPages, UpstreamStatusError, type ApiRequest } from './api-requests.ts'
import { askGitHub } from './ask-github.ts'
import type { GitHubTarget, JiraTarget } from './item-targets.ts'

/** The newest comments. `unconfirmed`: the list kept changing, so it isn't certain that these are the newest. */
export type CommentsRead = { comments: IssueComment[]; truncated: boolean } | 'unconfirmed'

const maxComments = 100
const pageSize = 100
/**
 * The most requests that one GitHub read may send. Jira reads may send twice as many.
 */
const requestBudget = 6

const webUrl = z.string().refine(parseWebUrl)
/**
 * A row that doesn't fit is dropped by itself, without failing the read. An unusable avatar
 * address costs only the avatar, and numeric ids become strings.
 */
const commentSchema = z.object({
  id: z.union([z.string().min(1), z.number().transform(String)]),
  name: z.string(),
  avatarUrl: webUrl.optional().catch(undefined),
  createdAt: z.string().refine((text) => !Number.isNaN(Date.parse(text))),
  body: z.string(),
  url: webUrl,
})

/**
 * Expects the oldest row first, since it keeps the tail: of 130 rows the last 100 remain and
 * `truncated` is set. Invalid rows are dropped after the cut, so fewer than 100 may come back.
 */
function newest(
  rows: JsonRecord[],
  hasOlder: boolean,
  toComment: (row: JsonRecord) => Record<keyof IssueComment, unknown>,
): CommentsRead {
  const comments = rows.slice(-maxComments).flatMap((row) => commentSchema.safeParse(toComment(row)).data ?? [])
  return { comments, truncated: hasOlder || rows.length > maxComments }
}

/**
 * Anything but a list is an error, even with a success status. Entries that aren't objects become
 * empty records, so the row count stays right for callers that page by it.
 */
function rowsOf(list: unknown, { status }: Response): JsonRecord[] {
  if (!Array.isArray(list)) throw new UpstreamStatusError(status)
  return list.map((row) => recordOf(row) ?? {})
}

/**
 * Pages overlap when the list shifts between two requests. A row that is in both is taken from
 * `held`.
 */
const putBefore = (older: JsonRecord[], held: JsonRecord[]) => [
  ...older.filter(({ id }) => !held.some((row) => row.id === id)),
  ...held,
]

/** The names that hosts show for somebody who has no account, or none any more. */
const [ghost, gitLabGhost, anonymous] = ['ghost', 'Ghost User', 'Anonymous']

/** Reads the newest comments on GitHub. The list begins with the oldest, and only its links tell where it ends. */
export async function readGitHubComments(
  request: ApiRequest,
  { owner, repo, number }: GitHubTarget,
): Promise<CommentsRead> {
  // Shared by the way forward to the end and the way back from it.
  let requestsLeft = requestBudget
  async function read(page: number) {
    requestsLeft--
    const { path: address } = writeRequest('GET /repos/{owner}/{repo}/issues/{issue_number}/comments', {
      owner,
      repo,
      issue_number: Number(number),
      per_page: pageSize,
      page,
    })
    const { json, response } = await request(address)
    return { page, rows: rowsOf(json, response), ...linkedPages(response) }
  }

  let current = await read(1)
  // Moves to the last page first. If page 1 names page 7 as the last, page 7 is read next; with
  // only a `next` link it goes page by page.
  while (current.next !== undefined || (current.last ?? 0) > current.page) {
    if (requestsLeft === 0) return 'unconfirmed'
    current = await read(Math.max(current.last ?? 0, current.page + 1))
  }
  let { page: lastPage, rows: held } = current
  // An empty page after the first may mean that comments were deleted since it was linked, so the
  // page before it must confirm the end.
  let isConfirmed = held.length > 0 || lastPage === 1
  // Goes back until 100 rows are held. With 230 comments it reads page 1, then page 3 with 30
  // rows, then page 2, and holds 130 of which the newest 100 are returned.
  while (held.length < maxComments && current.page > 1 && requestsLeft > 0) {
    current = await read(current.page - 1)
    // If this page still links a next one, the end must be where it was. When page 3 was the last
    // and page 2 now names page 4, newer comments would be missing, so the result is unconfirmed.
    if (current.next === undefined) {
      // Comments were deleted meanwhile.
      lastPage = current.page
      // This page is the new end. Rows held from later pages are dropped, as they may be deleted
      // or have moved onto this page, which is added below.
      isConfirmed = current.rows.length > 0 || lastPage === 1
      held = []
    } else if (!isConfirmed || current.next > lastPage || (current.last ?? lastPage) !== lastPage) return 'unconfirmed'
    held = putBefore(current.rows, held)
  }
  if (!isConfirmed) return 'unconfirmed'
  return newest(held, current.page > 1, ({ id, user, created_at: createdAt, body, html_url: url }) => {
    const { login = ghost, avatar_url: avatarUrl } = recordOf(user) ?? {}
    return { id, name: login, avatarUrl, createdAt, body: body ?? '', url }
  })
}

/**
 * Reads the newest comments by the issue's node id. That takes one request, also after the issue was moved to another
 * repository.
 */
export async function readGitHubNodeComments(request: ApiRequest, id: string): Promise<CommentsRead> {
  const { answer, status } = await askGitHub(request, readNewestComments(id, maxComments))
  // GraphQL errors can come with a success status, so the answer itself must tell whether this is
  // a refusal.
  if (answer.is !== 'found') throw new UpstreamStatusError(status, { refused: isRefusal(answer) })
  const { nodes, pageInfo } = answer.value
  return newest(
    recordsOf(nodes),
    pageInfo.hasPreviousPage,
    ({ id: nodeId, fullDatabaseId, author, createdAt, body, url }) => {
      const { name, login = ghost, avatarUrl } = recordOf(author) ?? {}
      return { id: fullDatabaseId ?? nodeId, name: name || login, avatarUrl, createdAt, body, url }
    },
  )
}

/**
 * A missing item or missing permission won't change on a retry. Other errors stay repeatable.
 */
const isRefusal = ({ is, because }: Exclude<Found<unknown>, { is: 'found' }>) =>
  is === 'absent' || because.errors.some(({ type }) => type === 'FORBIDDEN' || type === 'INSUFFICIENT_SCOPES')

export async function readGitLabComments(
  request: ApiRequest,
  url: URL,
  project: string,
  iid: string,
): Promise<CommentsRead> {
  // Here the newest come first, so one page is enough. The rows are reversed below because
  // `newest` takes the tail.
  const query = `activity_filter=only_comments&sort=desc&order_by=created_at&per_page=${pageSize}&page=1`
  const { json, response } = await request(`/${path`projects/${project}/issues/${iid}/notes`}?${query}`)
  const hasOlder = !!response.headers.get('x-next-page')?.trim() || linkedPages(response).next !== undefined
  // Filtered after paging, so fewer than 100 comments may remain although older ones exist.
  const notes = rowsOf(json, response).filter(({ system }) => system !== true)
  return newest(notes.reverse(), hasOlder, ({ id, author, created_at: createdAt, body }) => {
    const { name, username, avatar_url: avatarUrl } = recordOf(author) ?? {}
    return {
      id,
      name: name || username || gitLabGhost,
      avatarUrl,
      createdAt,
      body,
      url: `${url.origin}${url.pathname}#note_${String(id)}`,
    }
  })
}

/**
 * Reads the newest comments on Jira. The list begins with the oldest. When Jira gives the total, the end is read
 * directly; otherwise all pages before it, too.
 */
export async function readJiraComments(request: ApiRequest, { url, key }: JiraTarget): Promise<CommentsRead> {
  let held: JsonRecord[] = []
  // `held` covers the list from `firstHeld` up to `startAt`, where the next request begins.
  let [firstHeld, startAt] = [0, 0]
  for (let requests = 1; ; requests++) {
    const query = `startAt=${startAt}&maxResults=${pageSize}&orderBy=created`
    const { json, response } = await request(`/${path`issue/${key}/comment`}?${query}`)
    const { comments, total, isLast, maxResults } = recordOf(json) ?? {}
    const rows = rowsOf(comments, response)
    // The server may allow fewer rows than requested, so its own `maxResults` counts when it is
    // usable: 50 rows of 50 are a full page.
    const isFull =
      rows.length >= (Number.isInteger(maxResults) && Number(maxResults) > 0 ? Number(maxResults) : pageSize)
    held = putBefore(held, rows)
    startAt += rows.length
    // The total decides if there is one. Otherwise `isLast`, a next link or a full page tells that
    // more may follow.
    const hasMore =
      typeof total === 'number'
        ? startAt < total
        : isLast === false || linkedPages(response).next !== undefined || (isLast !== true && isFull)
    // Nothing held after a jump means that the list has shrunk, which isn't a reliable end. From
    // position 0 it simply means no comments.
    if (!hasMore && (held.length > 0 || firstHeld === 0)) break
    if (rows.length === 0 || requests === 2 * requestBudget) return 'unconfirmed'
    // With a total of 450, the first page leaves `startAt` at 100, so the next request jumps to
    // 350. With 180 the last 100 begin at 80, which is already read, and reading just goes on.
    if (typeof total === 'number' && total - maxComments > startAt) {
      firstHeld = startAt = total - maxComments
      held = []
    }
  }
  const { jiraWikiToMarkdown } = await import('../markup/jira-wiki-to-markdown.ts')
  return newest(held, firstHeld > 0, ({ id, author, created, body }) => {
    const { displayName, name, avatarUrls } = recordOf(author) ?? {}
    return {
      id,
      name: displayName || name || anonymous,
      avatarUrl: recordOf(avatarUrls)?.['48x48'],
      createdAt: created,
      body: typeof body === 'string' ? jiraWikiToMarkdown(body) : '',
      url: `${url.href}?focusedCommentId=${encodeURIComponent(String(id))}`,
    }
  })
}
