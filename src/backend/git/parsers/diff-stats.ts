/*
 * Reads the change counts that git prints, either as one summary line for a whole diff or as
 * entries for each file of a patch. For a patch, the counts and the summary lines are joined by
 * path to give file changes.
 */
import { _GitFileChange } from '#backend/git/records/file-change.ts'
import { parseSummaryLines } from './log-files.ts'
import { timedListParse, timedParse } from './timed-parse.ts'

export interface GitDiffShortStat {
  files: number
  additions: number
  deletions: number
}

/** ` 3 files changed, 10 insertions(+), 1 deletion(-)` */
export function parseShortStatLine(line: string): GitDiffShortStat | undefined {
  // Git leaves out a part that is zero, so both counts are optional: ` 1 file changed, 5
  // deletions(-)` gives 1 file, 0 additions and 5 deletions.
  const match = /(\d+) files? changed(?:, (\d+) insertions?\(\+\))?(?:, (\d+) deletions?\(-\))?/.exec(line)
  if (!match) return undefined
  return { files: Number(match[1]), additions: Number(match[2] ?? 0), deletions: Number(match[3] ?? 0) }
}

export function parseDiffShortStat(output: string): GitDiffShortStat | undefined {
  return timedParse('Git.parseDiffShortStat', output, parseShortStatLine, (stats) =>
    stats ? `${stats.files} files, +${stats.additions} -${stats.deletions}` : 'no files',
  )
}

/** Reads `git apply --numstat --summary -z`. @uncalled */
export function parseApplyFiles(output: string, repoPath: string): _GitFileChange[] {
  return timedListParse('Git.parseApplyFiles', 'files', output, (text) => {
    // A NUL ends each count entry, so the piece after the last NUL is the summary. It must be
    // taken off before the entries are read.
    const entries = text.split('\0')
    const summary = entries.pop()!
    const summaries = new Map(parseSummaryLines(withApplyQuirksMended(summary)).map((item) => [item.path, item]))
    return entries.flatMap((entry) => {
      const [, added, deleted, path] = /^\s*(\S+)\t(\S+)\t(.+)$/s.exec(entry) ?? []
      if (!path) return []
      const { status = 'M', originalPath } = summaries.get(path) ?? {}
      // Binary files have `-` in place of counts. `Number('-')` is NaN, which becomes 0.
      const stats = { additions: Number(added) || 0, deletions: Number(deleted) || 0, changes: 0 }
      return new _GitFileChange({ repoPath, path, status, originalPath, stats })
    })
  })
}

/** A patch that names no mode gets a summary line without one. */
const withApplyQuirksMended = (summary: string) => summary.replace(/^ (create|delete) (?!mode \d)/gm, ' $1 mode 0 ')
