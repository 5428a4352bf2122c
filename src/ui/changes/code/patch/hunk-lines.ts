import type { ChangedFileHunk } from '#common/git/diffs.ts'

export interface HunkSpan {
  /** The last line before the hunk. */
  oldBase: number
  newBase: number
  oldCount: number
  newCount: number
  /** What follows the header's closing marker. */
  context: string
}

export interface HunkLine {
  type: 'add' | 'delete' | 'context'
  /** Without its mark. */
  content: string
  /** Null on the side that lacks the line. */
  oldLineNumber: number | null
  newLineNumber: number | null
}

const headerPattern = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@(.*)$/s

export function parseHunkHeader(header: string): HunkSpan | undefined {
  const match = headerPattern.exec(header)
  if (!match) return undefined
  const [, oldStart, oldCount = '1', newStart, newCount = '1', context = ''] = match
  // A side without lines names the line before it.
  const baseOf = (start: string, count: string) => Number(start) - (count === '0' ? 0 : 1)
  return {
    oldBase: baseOf(oldStart!, oldCount),
    newBase: baseOf(newStart!, newCount),
    oldCount: Number(oldCount),
    newCount: Number(newCount),
    context,
  }
}

const types = { '+': 'add', '-': 'delete', ' ': 'context' } as const

/** The note that a last line has no line break is no line. */
export function readHunkLines({ header, body }: ChangedFileHunk): HunkLine[] {
  const span = parseHunkHeader(header)
  if (!span || body === '') return []
  let { oldBase: oldLine, newBase: newLine } = span
  return body.split('\n').flatMap((line): HunkLine[] => {
    const type = types[line[0] as keyof typeof types]
    if (!type) return []
    return [
      {
        type,
        content: line.slice(1),
        oldLineNumber: type === 'add' ? null : ++oldLine,
        newLineNumber: type === 'delete' ? null : ++newLine,
      },
    ]
  })
}
