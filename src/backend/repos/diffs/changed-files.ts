import type { ChangedFileDiff, ChangedFileStatus } from '#common/git/diffs.ts'
import { findSectionStarts, readDiffFileHeader, splitSection } from '#backend/git/parsers/diff-header.ts'
import { parseDiffFiles, type ParsedDiff, type ParsedDiffFile } from '#backend/git/parsers/diff.ts'

/** In characters of diff text: what is converted of one diff, and of one file in it. */
export const defaultDiffBudget = 8 * 1024 * 1024
export const maxFileDiffLength = 1024 * 1024

export const statusWords: Record<ParsedDiffFile['status'], ChangedFileStatus> = {
  A: 'added',
  C: 'copied',
  D: 'deleted',
  M: 'modified',
  R: 'renamed',
  T: 'type-changed',
}

export function toChangedFileDiffs({ files }: ParsedDiff): { files: ChangedFileDiff[] } {
  return {
    files: files.map(({ path, originalPath, status, header, hunks: parsed, metadata }) => {
      const hunks = metadata.binary ? [] : parsed.map((hunk) => ({ header: hunk.header, body: hunk.content }))
      // Not `^`, which also matches after a carriage return inside a line.
      const count = (marker: string) =>
        hunks.reduce((sum, { body }) => sum + `\n${body}`.split(`\n${marker}`).length - 1, 0)
      return {
        path,
        ...(status === 'R' && { oldPath: originalPath }),
        status: statusWords[status],
        additions: count('+'),
        deletions: count('-'),
        hunks,
        ...readFileModes(header),
        ...readNewId(header),
      }
    }),
  }
}

export function readFileModes(header: string): Pick<ChangedFileDiff, 'mode' | 'oldMode'> {
  const modeAfter = (words: string) => new RegExp(`^${words} (\\d+)$`, 'm').exec(header)?.[1]
  const unchanged = modeAfter('index [0-9a-f]+\\.\\.[0-9a-f]+')
  const mode = modeAfter('new (?:file )?mode') ?? unchanged
  const oldMode = modeAfter('(?:deleted file|old) mode') ?? unchanged
  return { ...(mode && { mode }), ...(oldMode && { oldMode }) }
}

/** Only where git was asked for ids in full. */
function readNewId(header: string): Pick<ChangedFileDiff, 'id'> {
  const id = /^index [0-9a-f]{40,}\.\.(?!0+\b)([0-9a-f]{40,})/m.exec(header)?.[1]
  return id ? { id } : {}
}

const convert = (text: string) => toChangedFileDiffs(parseDiffFiles(text)).files

/** Every file is listed. One that is too large, or comes after the budget is spent, is a placeholder without hunks. */
export function parseDiffWithBudget(text: string, budget = defaultDiffBudget): { files: ChangedFileDiff[] } {
  const starts = findSectionStarts(text)
  const runs: ChangedFileDiff[][] = []
  let runStart = 0
  let spent = 0
  for (const [index, start] of starts.entries()) {
    const end = starts[index + 1] ?? text.length
    const patchBytes = end - start
    const cause = patchBytes > maxFileDiffLength ? 'file' : spent >= budget ? 'diff' : undefined
    if (!cause) {
      spent += patchBytes
      continue
    }
    const placeholders = convertHeader(splitSection(text.slice(start, end)).header)
    runs.push(
      convert(text.slice(runStart, start)),
      placeholders.map((file) => ({ ...file, truncated: { cause, patchBytes } })),
    )
    runStart = end
  }
  return { files: [...runs.flat(), ...convert(text.slice(runStart))] }
}

/** The first line of a hunk makes a changed mode count as a changed file, as it does for the whole section. */
const convertHeader = (header: string) => convert(`${header}@@ -0,0 +0,0 @@\n`).map((file) => ({ ...file, hunks: [] }))

/** The path of the file section between two offsets of a diff. */
export const sectionPath = (text: string, from: number, to: number): string | undefined =>
  readDiffFileHeader(text.slice(from, to))?.path

/** The path of a section's file, and the old one of a rename. */
export const sectionPaths = (header: string): string[] =>
  convertHeader(header).flatMap(({ path, oldPath }) => (oldPath === undefined ? [path] : [path, oldPath]))

/** A section that trimming left out: its header, and its place among the sections that were kept. */
export interface OversizedSection {
  header: string
  at: number
}

/** Puts the files that were read again for the oversized sections back at their places. */
export function mergeRereadFiles<File extends ChangedFileDiff>(
  files: readonly File[],
  oversized: readonly OversizedSection[],
  reread: readonly File[],
): File[] {
  const keyOf = ({ path, oldPath }: ChangedFileDiff) => `${path}\0${oldPath ?? ''}`
  const rereadByKey = Map.groupBy(reread, keyOf)
  const earlierKeys: string[] = []
  const placed = oversized.flatMap(({ header, at }) => {
    const [named] = convertHeader(header)
    if (!named) return []
    // A file that changed its type has two sections with the same path.
    const key = keyOf(named)
    const before = [...files.slice(0, at).map(keyOf), ...earlierKeys].filter((each) => each === key).length
    earlierKeys.push(key)
    const file = rereadByKey.get(key)?.[before]
    return file ? { file, at } : []
  })
  return [...placed, ...files.map((file, at) => ({ file, at }))].sort((a, b) => a.at - b.at).map(({ file }) => file)
}
