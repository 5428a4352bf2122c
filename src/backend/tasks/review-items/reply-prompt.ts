import type { ReviewItem } from '#common/reviews/review-item.ts'
import { normalizePath, pathBelow } from '#backend/git/paths.ts'

/** The prompt for an agent when the person answers in the thread of a comment. `folder` is where the agent works. */
export function replyPrompt(
  { id, root, path, startLine, endLine, side, body }: ReviewItem,
  reply: string,
  folder: string | undefined,
): string {
  const lines = startLine === endLine ? String(startLine) : `${startLine}-${endLine}`
  // A task's other worktrees may have a file of that name, too.
  const whole = root ? normalizePath(`${root}/${path}`) : path
  const file = (folder && pathBelow(normalizePath(folder), whole)) || whole
  const place = `${file}:${lines}${side === 'deletions' ? ', removed lines' : ''}`
  const comment = body
    .trim()
    .split('\n')
    .map((line) => `> ${line}`.trimEnd())
  return [`Reply to the comment on ${place} [comment:${id}]`, ...comment, '', reply.trim()].join('\n')
}
