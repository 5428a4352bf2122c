/*
 * Defines what is asked of the host for comments and reviews, and turns the answer into activity
 * items in two steps. `toTimelineEntries` runs first and gives each node the times by which the
 * reader filters and moves its cursor. `toActivityItems` runs only for the entries chosen for a
 * page, and there a review unfolds into itself and its comments. Limits and cursors therefore
 * count whole reviews, not their comments.
 */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { PullRequestActivityItem, PullRequestReviewWord } from '#common/providers/pull-request-activity.ts'
import { nodesOf, type ActorNode, type Connection } from '../model/nodes.ts'
import { knownFields, type Selection } from '../model/selections.ts'
import { secondOf } from './activity-cursor.ts'

/**
 * Further comments of a review are not read; the review is marked with `commentsTruncated`
 * instead.
 */
const commentsPerReview = 50

/**
 * Must stay in step with `TextNode`, which types these fields for comments, reviews and review
 * comments alike.
 */
const textFields = 'id url body createdAt viewerDidAuthor author { __typename login avatarUrl url }'

/**
 * `isMinimized` of a review is requested through `knownFields`, depending on the abilities passed
 * in. It can therefore be absent, and `toActivityItems` then takes it as false.
 */
export const timelineItemFields: Selection = (abilities) => `__typename
  ... on IssueComment { ${textFields} isMinimized publishedAt updatedAt }
  ... on PullRequestReview {
    ${textFields} ${knownFields(abilities, 'PullRequestReview', 'isMinimized')}
    publishedAt updatedAt submittedAt state commit { oid }
    comments(first: ${commentsPerReview}) {
      totalCount
      nodes { ${textFields} isMinimized path line startLine originalLine outdated replyTo { id } commit { oid } }
    }
  }`

interface TextNode {
  id: string
  url: string
  body: string | null
  createdAt: string
  isMinimized?: boolean
  viewerDidAuthor: boolean
  author: (ActorNode & { __typename: string }) | null
}

interface ReviewCommentNode extends TextNode {
  path: string
  line: number | null
  startLine: number | null
  originalLine: number | null
  outdated: boolean
  replyTo: { id: string } | null
  commit: { oid: string } | null
}

export type TimelineNode = TextNode & { publishedAt: string | null; updatedAt: string } & (
    | { __typename: 'IssueComment' }
    | {
        __typename: 'PullRequestReview'
        submittedAt: string | null
        state: string
        commit: { oid: string } | null
        comments: Connection<ReviewCommentNode> & { totalCount: number }
      }
  )

export interface TimelineEntry {
  node: TimelineNode
  publishedAt: Date
  /** When the item last changed, in whole seconds. The host compares its `since` with this time. */
  second: number
  /**
   * An entry edited late can have a `second` far above this. While more remains to be read, the
   * cursor must not pass the creation time, or unread entries could be skipped.
   */
  createdSecond: number
}

/**
 * Makes entries of a timeline. A pending review is left out, because it is the viewer's draft; it becomes an entry when
 * it is submitted, which changes its time.
 */
export function toTimelineEntries(nodes: readonly TimelineNode[]): TimelineEntry[] {
  return nodes.flatMap((node) => {
    const isReview = node.__typename === 'PullRequestReview'
    if (isReview && node.state === 'PENDING') return []
    // A review counts as published when it was submitted. Otherwise the publication time is used,
    // and then the creation time.
    const publishedAt = new Date((isReview && node.submittedAt) || (node.publishedAt ?? node.createdAt))
    const [second, createdSecond] = [secondOf(node.updatedAt), secondOf(node.createdAt)]
    // The sum is NaN if either time is, so one check covers both. Without it, a NaN `second` would
    // fail each comparison with the cursor and the item would vanish silently.
    if (Number.isNaN(second + createdSecond)) throw new TypeError(`The timeline item ${node.id} has no times`)
    return { node, publishedAt, second, createdSecond }
  })
}

export function toActivityItems({ node, publishedAt }: TimelineEntry): PullRequestActivityItem[] {
  // `publishedAt` comes from the entry, so the comments of a review carry the time of the review
  // and not their own. An item without an author gets no `author` key.
  const base = ({ id, url, body, author, viewerDidAuthor, isMinimized = false }: TextNode) => ({
    id,
    url,
    ...(author && {
      author: { login: author.login, isBot: author.__typename === 'Bot', avatarUrl: author.avatarUrl, url: author.url },
    }),
    publishedAt,
    byViewer: viewerDidAuthor,
    isMinimized,
    body: body ?? '',
  })
  if (node.__typename === 'IssueComment') return [{ kind: 'comment', ...base(node) }]

  const comments = nodesOf(node.comments).sort((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt))
  // The state CHANGES_REQUESTED becomes `changes-requested`. A review with 60 comments, of which
  // 50 were read, is marked as truncated. Null positions and a false `outdated` are left out of a
  // comment, while a false `isMinimized` stays.
  return [
    {
      kind: 'review',
      ...base(node),
      state: node.state.toLowerCase().replace('_', '-') as PullRequestReviewWord,
      ...(node.commit && { commitSha: node.commit.oid }),
      ...(node.comments.totalCount > comments.length && { commentsTruncated: true }),
    },
    ...comments.map((comment): PullRequestActivityItem => ({
      kind: 'review-comment',
      ...base(comment),
      reviewId: node.id,
      path: comment.path,
      ...withoutUndefined({
        line: comment.line ?? undefined,
        startLine: comment.startLine ?? undefined,
        originalLine: comment.originalLine ?? undefined,
        outdated: comment.outdated || undefined,
        inReplyTo: comment.replyTo?.id,
        commitSha: comment.commit?.oid,
      }),
    })),
  ]
}
