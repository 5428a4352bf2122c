import { shortenPath } from '#common/text/shorten-path.ts'
import type { ReviewItem } from './review-item.ts'

/** Lines of a quote that go into a prompt. */
export const quoteLineLimit = 40
/** As many digits as git shows of the ids of commits. */
const shortRevisionLength = 7

type QuotedItem = Pick<
  ReviewItem,
  'id' | 'kind' | 'root' | 'path' | 'side' | 'startLine' | 'endLine' | 'baseRevision' | 'scope' | 'note'
>

/** The line above quoted lines in a prompt. Agents read it, so it is English. `folder`: where the agent works. */
export function quoteHeaderLine(item: QuotedItem, folder: string | undefined, isCut: boolean): string {
  const { id, kind, root, path, side, baseRevision, scope, note } = item
  const isComment = kind !== 'context'
  let line = isComment ? 'Comment on ' : 'Context from '
  if (note) line += `note:${note.noteId} (version ${note.version}), lines ${lineRange(item)}`
  else {
    // A task's other worktrees may have a file of that name, too.
    line += `${shortenPath(root ? `${root}/${path}` : path, folder)}:${lineRange(item)}`
    if (side === 'deletions') line += ', removed lines'
    if (side === 'deletions' && baseRevision) line += `, base ${baseRevision.slice(0, shortRevisionLength)}`
    if (scope !== 'working') line += `, at ${scope.commit.slice(0, shortRevisionLength)}`
  }
  if (isCut) line += `, first ${quoteLineLimit} lines quoted`
  return isComment || note ? `${line} [${kind}:${id}]` : line
}

/** Names the places of the comments anew: an agent may have moved their lines since the prompt was written. */
export const withPlacesOf = (prompt: string, items: readonly QuotedItem[], folder: string | undefined): string =>
  items.reduce((text, item) => {
    const header = new RegExp(`^(?:Comment on|Context from) .*${RegExp.escape(`[${item.kind}:${item.id}]`)}$`, 'm')
    const isCut = /, first \d+ lines quoted/.test(header.exec(text)?.[0] ?? '')
    return text.replace(header, () => quoteHeaderLine(item, folder, isCut))
  }, prompt)

/** A prompt as its person reads it: the ids are for agents, who answer a comment by its own. */
export const withoutItemIds = (prompt: string): string =>
  prompt.replace(/^((?:Comment on|Reply to the comment on|Context from) .*) \[(?:comment|context):[^\]\s]+\]$/gm, '$1')

/** A title that was made from a prompt. The id may be cut off with its end, wherever that is. */
export const titleWithoutItemIds = (title: string): string =>
  title
    .replace(/\s*\[(?:comment|context):[^\]\s]*(?:\]|$)/g, '')
    .replace(/^((?:Comment on|Reply to the comment on|Context from) .*) \[[a-z]*(?:…|\.{3})?$/, '$1')

const lineRange = ({ startLine, endLine }: Pick<ReviewItem, 'startLine' | 'endLine'>) =>
  startLine === endLine ? String(startLine) : `${startLine}-${endLine}`
