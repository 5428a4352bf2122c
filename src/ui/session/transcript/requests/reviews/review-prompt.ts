import type { ReviewItem } from '#common/reviews/review-item.ts'
import { mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import { quoteHeaderLine, quoteLineLimit } from './quote-header.ts'

/** What the agent gets: the person's words, and the comments that go with them. */
export function buildReviewPrompt(text: string, comments: readonly ReviewItem[], root: string | undefined) {
  const sections = comments.map((comment) => ({ comment, section: sectionOf(comment, root) }))
  // A prompt that was taken back has its comments in its text already.
  const missing = sections.filter(
    ({ comment: { kind, id }, section }) => !text.includes(`[${kind}:${id}]`) && !text.includes(section),
  )
  return {
    prompt: [text, ...missing.map(({ section }) => section)].filter(Boolean).join('\n\n'),
    reviewItemIds: comments.map(({ id }) => id),
  }
}

/** For a prompt whose comments stand beside it again, or have gone with another one. */
export function withoutComments(prompt: string, comments: readonly ReviewItem[], root: string | undefined): string {
  return comments.reduce((text, comment) => {
    const section = sectionOf(comment, root)
    const [before = '', ...after] = text.split(section)
    return after.length === 0 ? text : mergeTexts(before.trimEnd(), after.join(section).trimStart())
  }, prompt)
}

function sectionOf(comment: ReviewItem, root: string | undefined): string {
  const { quoted, body } = comment
  const lines = quoted.slice(0, quoteLineLimit).map((line) => `> ${line}`.trimEnd())
  const header = quoteHeaderLine(comment, root, quoted.length > quoteLineLimit)
  return [header, ...lines, ...(body.trim() ? ['', body.trim()] : [])].join('\n')
}
