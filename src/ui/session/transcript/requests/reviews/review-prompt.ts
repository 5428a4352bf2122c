import type { ReviewItem } from '#common/reviews/review-item.ts'
import { mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import { quoteHeaderLine, quoteLineLimit } from '#common/reviews/quote-header.ts'

/** Joins the person's text and their comments to the prompt that the agent gets. */
export function buildReviewPrompt(text: string, comments: readonly ReviewItem[], root: string | undefined) {
  // A prompt that was taken back has its comments in its text already.
  const missing = comments.filter(
    (comment) => !text.includes(`[${comment.kind}:${comment.id}]`) && !findSection(text, comment, root),
  )
  return {
    prompt: [text, ...missing.map((comment) => sectionOf(comment, root))].filter(Boolean).join('\n\n'),
    reviewItemIds: comments.map(({ id }) => id),
  }
}

/** Removes comments from a prompt, when they are listed beside it again or were sent with another one. */
export function withoutComments(prompt: string, comments: readonly ReviewItem[], root: string | undefined): string {
  return comments.reduce((text, comment) => {
    const found = findSection(text, comment, root)
    if (!found) return text
    return mergeTexts(text.slice(0, found.start).trimEnd(), text.slice(found.end).trimStart())
  }, prompt)
}

/** Finds a comment's section in a prompt. Its lines may have moved since, or its file may have been renamed. */
function findSection(text: string, comment: ReviewItem, root: string | undefined) {
  const unnumbered = sectionOf({ ...comment, startLine: Infinity, endLine: Infinity }, root)
  const [header = '', ...lines] = unnumbered.split('\n').map((line) => RegExp.escape(line))
  const tag = RegExp.escape(`[${comment.kind}:${comment.id}]`)
  const anyHeader = header.includes(tag) ? `^.*${tag}$` : header.replace(/Infinity(?!.*Infinity)/, '\\d+(?:-\\d+)?')
  const found = new RegExp([anyHeader, ...lines].join('\\n'), 'm').exec(text)
  return found && { start: found.index, end: found.index + found[0].length }
}

function sectionOf(comment: ReviewItem, root: string | undefined): string {
  const { quoted, body } = comment
  const lines = quoted.slice(0, quoteLineLimit).map((line) => `> ${line}`.trimEnd())
  const header = quoteHeaderLine(comment, root, quoted.length > quoteLineLimit)
  return [header, ...lines, ...(body.trim() ? ['', body.trim()] : [])].join('\n')
}
