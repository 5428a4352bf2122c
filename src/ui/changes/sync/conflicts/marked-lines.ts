import type { ConflictRegion } from '#common/git/branch-sync.ts'

export interface MarkedLine {
  n: number
  text: string
  tone: 'ours' | 'theirs' | 'sep'
  /** One of git's own three lines. */
  marker: boolean
}

/** The lines of a conflict, numbered as in the file that holds it. */
export function markedLinesOf(
  { startLine, ours, theirs }: ConflictRegion,
  sides: { ours: string; theirs: string },
): MarkedLine[] {
  const line = (tone: MarkedLine['tone'], text: string, marker = false) => ({ text, tone, marker })
  return [
    line('ours', `<<<<<<< ${sides.ours}`, true),
    ...ours.map((text) => line('ours', text)),
    line('sep', '=======', true),
    ...theirs.map((text) => line('theirs', text)),
    line('theirs', `>>>>>>> ${sides.theirs}`, true),
  ].map((each, index) => ({ n: startLine + index, ...each }))
}
