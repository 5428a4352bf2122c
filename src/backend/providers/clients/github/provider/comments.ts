/*
 * Turns the nodes of comments and review threads into records. A thread becomes its first comment,
 * extended with the thread's own state, its replies and the part of the diff that it is about. For
 * the latter, `parseDiffHunkLines` numbers the lines of the hunk on both sides and cuts them to
 * the commented range.
 */
import { dateOf } from '../model/check-runs.ts'
import { databaseIdOf, nodesOf, type CommentNode, type Connection } from '../model/nodes.ts'
import { toAccountRecord } from './records.ts'

type DiffSide = 'LEFT' | 'RIGHT'

export interface ReviewThreadNode {
  id: string
  path: string
  isOutdated: boolean
  isResolved: boolean
  line: number | null
  originalLine: number | null
  startLine: number | null
  originalStartLine: number | null
  diffSide: DiffSide | null
  startDiffSide: DiffSide | null
  comments: Connection<CommentNode & { diffHunk: string }>
}

export function toPullRequestComment(node: CommentNode) {
  return {
    author: toAccountRecord(node.author),
    body: node.body,
    createdAt: dateOf(node.publishedAt) ?? null,
    graphQLId: node.id,
    id: databaseIdOf(node),
    url: node.url,
  }
}

/** Makes a review thread; undefined for one whose comments are gone. @uncalled */
export function toReviewThread(thread: ReviewThreadNode) {
  // A null first node counts as gone, too. This also lets `slice(1)` below drop exactly this
  // comment from the replies, since `nodesOf` removes nulls first.
  const [first] = thread.comments.nodes ?? []
  if (!first) return undefined
  // The current position is null when GitHub no longer has one, and the original position then
  // takes its place.
  const line = thread.line ?? thread.originalLine
  const startLine = thread.startLine ?? thread.originalStartLine
  const side = thread.diffSide ?? thread.startDiffSide
  // `author` must follow the spread, because it replaces the account record from there with a
  // shorter one that has the login as its name.
  return {
    ...toPullRequestComment(first),
    author: first.author && { avatarUrl: first.author.avatarUrl, email: null, name: first.author.login },
    diffLines: parseDiffHunkLines(first.diffHunk, line, startLine, side),
    isOutdated: thread.isOutdated,
    isResolved: thread.isResolved,
    threadId: thread.id,
    filename: thread.path,
    replies: nodesOf(thread.comments).slice(1).map(toPullRequestComment),
    line,
    startLine,
    side,
  }
}

export interface DiffLine {
  type: 'ADDED' | 'DELETED' | 'UNMODIFIED'
  line: string
  oldLineNumber: number | null
  newLineNumber: number | null
}

/** The lines of a hunk, limited to the range that a comment on several lines is about. */
export function parseDiffHunkLines(
  hunk: string,
  line: number | null,
  startLine: number | null,
  side: DiffSide | null,
): DiffLine[] {
  const [header = '', ...rest] = hunk.split(/\r?\n/)
  const starts = /^@@ -(\d+)(?:,\d+)? \+(\d+)/.exec(header)
  if (!starts) return []
  // After `@@ -10,2 +12,3 @@`, an unmodified line gets 10 and 12, and an added line after it gets
  // null and 13. Each side counts only the lines it contains.
  let [oldLine, newLine] = [Number(starts[1]), Number(starts[2])]
  // "\ No newline at end of file" is a note, and no line of either side.
  const lines = rest
    .filter((text) => !text.startsWith('\\'))
    .map((text): DiffLine => {
      const type = text.startsWith('-') ? 'DELETED' : text.startsWith('+') ? 'ADDED' : 'UNMODIFIED'
      return {
        type,
        line: `${type === 'UNMODIFIED' ? text : text.slice(1)}\n`,
        oldLineNumber: type === 'ADDED' ? null : oldLine++,
        newLineNumber: type === 'DELETED' ? null : newLine++,
      }
    })
  // A comment on a single line has no start before its end, and gets the whole hunk.
  if (line === null || startLine === null || side === null || startLine >= line) return lines
  const indexOf = (number: number) =>
    lines.findIndex((entry) => entry[side === 'LEFT' ? 'oldLineNumber' : 'newLineNumber'] === number)
  // `findIndex` gives -1 for a line outside the hunk. A missing start then becomes 0, and a
  // missing end becomes -1 + 1 = 0 and thus undefined, so the range runs to that end of the hunk.
  return lines.slice(Math.max(0, indexOf(startLine)), indexOf(line) + 1 || undefined)
}
