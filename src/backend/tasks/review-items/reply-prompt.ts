import type { ReviewItem } from '#common/reviews/review-item.ts'

/** What the agent gets when the user answers in the thread of a comment. */
export function replyPrompt({ id, path, startLine, endLine, side, body }: ReviewItem, reply: string): string {
  const lines = startLine === endLine ? String(startLine) : `${startLine}-${endLine}`
  const place = `${path}:${lines}${side === 'deletions' ? ', removed lines' : ''}`
  const comment = body
    .trim()
    .split('\n')
    .map((line) => `> ${line}`.trimEnd())
  return [`Reply to the comment on ${place} [comment:${id}]`, ...comment, '', reply.trim()].join('\n')
}
