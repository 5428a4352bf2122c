import type { AnchoredEdit } from '../conflicts/conflict.ts'

/**
 * The form in which a model changes a file: by line numbers, each edit with the exact text that it expects there. An edit
 * that was made for another text, or that meets a second one, is left out and said so.
 */

export type EditCheck =
  | { valid: true }
  | { valid: false; reason: 'out-of-bounds' }
  | { valid: false; reason: 'anchor-mismatch'; expected: string; actual: string }

export type EditResult = { opIndex: number } & (
  | { status: 'applied' }
  | { status: 'skipped'; reason: 'out-of-bounds' | 'overlap' }
  | { status: 'skipped'; reason: 'anchor-mismatch'; expected: string; actual: string }
)

const lastLineOf = (edit: AnchoredEdit): number => (edit.kind === 'insert' ? edit.startLine : edit.endLine)

export function checkAnchoredEdit(text: string, edit: AnchoredEdit): EditCheck {
  const lines = text.split('\n')
  const { startLine, anchor } = edit
  const endLine = lastLineOf(edit)
  if (startLine < 1 || startLine > endLine || endLine > lines.length) return { valid: false, reason: 'out-of-bounds' }
  const actual = lines.slice(startLine - 1, endLine).join('\n')
  return actual === anchor ? { valid: true } : { valid: false, reason: 'anchor-mismatch', expected: anchor, actual }
}

/** An insertion belongs to the line that it follows. */
const overlaps = (a: AnchoredEdit, b: AnchoredEdit): boolean =>
  a.startLine <= lastLineOf(b) && b.startLine <= lastLineOf(a)

export function applyAnchoredEdits(
  text: string,
  edits: readonly AnchoredEdit[],
): { content: string; edits: AnchoredEdit[]; results: EditResult[] } {
  const lines = text.split('\n')
  const checks = edits.map((edit) => checkAnchoredEdit(text, edit))
  const isSound = (index: number) => checks[index]!.valid
  const results = edits.map((edit, opIndex): EditResult => {
    const check = checks[opIndex]!
    if (!check.valid) {
      const { valid: _, ...why } = check
      return { opIndex, status: 'skipped', ...why }
    }
    const isShared = edits.some((other, index) => index !== opIndex && isSound(index) && overlaps(edit, other))
    return isShared ? { opIndex, status: 'skipped', reason: 'overlap' } : { opIndex, status: 'applied' }
  })
  // From the bottom up, the line numbers of the rest stay true.
  const applied = edits
    .filter((_, index) => results[index]!.status === 'applied')
    .toSorted((a, b) => b.startLine - a.startLine)
  for (const edit of applied) {
    const content = edit.kind === 'delete' ? [] : edit.content.split('\n')
    if (edit.kind === 'insert') lines.splice(edit.startLine, 0, ...content)
    else lines.splice(edit.startLine - 1, edit.endLine - edit.startLine + 1, ...content)
  }
  return { content: lines.join('\n'), edits: applied, results }
}
