/*
 * Builds the text of a git patch from a file's data, and widens hunks with the context lines that
 * came beside them. The patch is the head that the status calls for, then the hunks exactly as
 * given, so their counts must already be right. Folding joins lines and hunks first, under interim
 * headers, and only at the end recounts each body to write the final header. Hunks whose header
 * can't be parsed pass through unchanged.
 */
import type { ChangedFileDiff, ChangedFileHunk } from '#common/git/diffs.ts'
import { parseHunkHeader, readHunkLines } from './hunk-lines.ts'

const defaultMode = '100644'
const noLineBreakNote = '\\ No newline at end of file'

/** Git's own quoting: a line break in a name must not become a line of the patch. */
function quotePath(path: string): string {
  // oxlint-disable-next-line no-control-regex -- the characters that git quotes
  const quoted = path.replaceAll(/[\u0000-\u001F"\\\u007F]/g, (character) => {
    // Three octal digits for each character: a tab becomes \011, a double quote \042.
    return `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`
  })
  return quoted === path ? path : `"${quoted}"`
}

type PatchedFile = Pick<ChangedFileDiff, 'path' | 'oldPath' | 'status' | 'mode' | 'oldMode' | 'hunks'>

function headerLines({ path, oldPath = path, status, mode, oldMode }: PatchedFile): string[] {
  const [oldName, newName] = [quotePath(`a/${oldPath}`), quotePath(`b/${path}`)]
  const first = `diff --git ${oldName} ${newName}`
  const names = [`--- ${oldName}`, `+++ ${newName}`]
  // Both modes must be known and differ. Otherwise the one that is known goes on the index line,
  // so the mode is never told twice.
  const modeChange = mode && oldMode && mode !== oldMode ? [`old mode ${oldMode}`, `new mode ${mode}`] : []
  const keptMode = modeChange.length === 0 ? (mode ?? oldMode) : undefined
  const index = keptMode ? [`index 0000000..0000000 ${keptMode}`] : []
  switch (status) {
    case 'added':
      return [first, `new file mode ${mode ?? defaultMode}`, '--- /dev/null', names[1]!]
    case 'deleted':
      return [first, `deleted file mode ${oldMode ?? defaultMode}`, names[0]!, '+++ /dev/null']
    case 'renamed': {
      const rename = [`rename from ${quotePath(oldPath)}`, `rename to ${quotePath(path)}`]
      return [first, ...modeChange, 'similarity index 90%', ...rename, ...index, ...names]
    }
    case 'modified':
      return [first, ...modeChange, ...index, ...names]
    default:
      return [first]
  }
}

/** As `git diff` writes it, with a line break at its end. */
export const makePatchText = (file: PatchedFile): string =>
  [
    ...headerLines(file),
    ...file.hunks.flatMap(({ header, body }) => (body === '' ? [header] : [header, body])),
    '',
  ].join('\n')

export interface FoldedHunks {
  hunks: ChangedFileHunk[]
  /** Lines of the new text that came with the diff, next to its hunks. */
  foldedLines: ReadonlySet<number>
  endsAtFileEnd: boolean
}

const asContext = (lines: readonly string[]) => lines.map((line) => ` ${line}`)

/** Takes the lines that came along with the hunks into them, so that a small gap needs no read. */
export function foldSurround({ status, hunks, surround }: ChangedFileDiff): FoldedHunks {
  const foldedLines = new Set<number>()
  if ((status !== 'modified' && status !== 'renamed') || hunks.length === 0 || !surround) {
    return { hunks, foldedLines, endsAtFileEnd: false }
  }
  const fold = (first: number, count: number) => {
    for (let line = first; line < first + count; line++) foldedLines.add(line)
  }
  // `at` is the index of the hunk that the lines stand before.
  const beforeByHunk = new Map(surround.before.map(({ at, lines }) => [at, lines]))
  const folded: ChangedFileHunk[] = []
  for (const [at, hunk] of hunks.entries()) {
    const before = beforeByHunk.get(at) ?? []
    const span = parseHunkHeader(hunk.header)
    const previous = folded.at(-1)
    if (before.length === 0 || !span) {
      folded.push(hunk)
      continue
    }
    // `newBase` is the last line before the hunk, and the lines end on it: with base 9 and three
    // lines, 9 - 3 + 1 gives 7, so 7, 8 and 9 are folded.
    fold(span.newBase - before.length + 1, before.length)
    const body = [...asContext(before), hunk.body].join('\n')
    // One body under the previous header is right only if these lines fill the whole gap between
    // the two hunks, as 13 and 14 do between hunks that end at 12 and start at 15.
    if (previous) folded[folded.length - 1] = { header: previous.header, body: `${previous.body}\n${body}` }
    else {
      const [oldStart, newStart] = [span.oldBase, span.newBase].map((base) => base - before.length + 1)
      // Without counts the header parses as one line for each side, which keeps the base at start
      // - 1 until withTrueCounts puts in the real numbers.
      folded.push({ header: `@@ -${oldStart} +${newStart} @@${span.context}`, body })
    }
  }
  const { after } = surround
  // Taken from the hunk as it came, because a folded header has no usable counts yet.
  const last = parseHunkHeader(hunks.at(-1)!.header)
  if (after && after.length > 0 && last) {
    // With base 14 and three new lines, the first line after the hunk is 14 + 3 + 1 = 18.
    fold(last.newBase + last.newCount + 1, after.length)
    const lines = [...asContext(after), ...(surround.afterUnterminated ? [noLineBreakNote] : [])]
    const { header, body } = folded.at(-1)!
    folded[folded.length - 1] = { header, body: [body, ...lines].join('\n') }
  }
  // An empty `after` also tells that the last hunk reaches the end of the file; only a missing one
  // leaves it open.
  return { hunks: folded.map(withTrueCounts), foldedLines, endsAtFileEnd: after !== undefined }
}

/** The renderer's parser takes a hunk only as far as its header says. */
function withTrueCounts(hunk: ChangedFileHunk): ChangedFileHunk {
  const span = parseHunkHeader(hunk.header)
  if (!span) return hunk
  const lines = readHunkLines(hunk)
  const oldCount = lines.filter(({ type }) => type !== 'add').length
  const newCount = lines.filter(({ type }) => type !== 'delete').length
  // Reverses the base that parseHunkHeader works out: a side without lines names the line before
  // it, any other its first line.
  const startOf = (base: number, count: number) => base + (count === 0 ? 0 : 1)
  const [oldStart, newStart] = [startOf(span.oldBase, oldCount), startOf(span.newBase, newCount)]
  return { ...hunk, header: `@@ -${oldStart},${oldCount} +${newStart},${newCount} @@${span.context}` }
}
