import { parseShortStatLine, type GitDiffShortStat } from './diff-stats.ts'
import { parseChangeLines, parseFileNames, parsePatchFile, parseSummaryLines, type LogFileItem } from './log-files.ts'
import { createRecordParser, separators, type RecordParser } from './record-scanner.ts'

/** From a record's key to git's placeholder, such as `{ sha: '%H', parents: '%P' }`. */
export type LogFieldMap = Readonly<Record<string, string>>

export interface LogParser<T> extends RecordParser<T> {
  /** What to add to the `git log` command. */
  arguments: string[]
  separators: typeof separators
}

export type LogRecord<Fields extends LogFieldMap> = { [Key in keyof Fields]: string }
export type LogRecordWithFiles<Fields extends LogFieldMap> = LogRecord<Fields> & { files: LogFileItem[] }

const recordPrefix = '%x00%x1e'
const fieldSuffix = '%x00%x1d'

/** `readRest` gets what git prints after the formatted fields. */
function logParserOf<Fields extends LogFieldMap, Extra extends object>(
  label: string,
  fields: Fields,
  options: string[],
  readRest?: (rest: string) => Extra,
): LogParser<LogRecord<Fields> & Extra> {
  const keys = Object.keys(fields)
  const template = Object.values(fields).map((placeholder) => placeholder + fieldSuffix)

  function parseRecord(text: string) {
    const record: Record<string, string> = {}
    let start = 0
    for (const key of keys) {
      const end = text.indexOf(separators.field, start)
      if (end < 0) return undefined
      record[key] = text.slice(start, end)
      start = end + separators.field.length
    }
    return Object.assign(record, readRest?.(text.slice(start))) as LogRecord<Fields> & Extra
  }

  return {
    arguments: [`--format=${recordPrefix}${template.join('')}`, ...options],
    separators,
    ...createRecordParser(label, parseRecord),
  }
}

export const createLogParser = <Fields extends LogFieldMap>(fields: Fields): LogParser<LogRecord<Fields>> =>
  logParserOf('Git.LogParser', fields, [])

/** The files that a commit added, deleted, renamed or copied. @uncalled */
export const createLogParserWithFileSummary = <Fields extends LogFieldMap = { sha: string }>(
  fields: Fields = { sha: '%H' } as LogFieldMap as Fields,
): LogParser<LogRecordWithFiles<Fields>> =>
  logParserOf('Git.LogParserWithFileSummary', fields, ['--summary'], (rest) => ({ files: parseSummaryLines(rest) }))

/** For `git log -L`, which prints a patch by itself: the one file, with the lines of its first hunk. */
export const createLogParserWithPatch = <Fields extends LogFieldMap>(
  fields: Fields,
): LogParser<LogRecordWithFiles<Fields>> =>
  logParserOf('Git.LogParserWithPatch', fields, [], (rest) => ({ files: parsePatchFile(rest) }))

export const createLogParserWithStats = <Fields extends LogFieldMap>(
  fields: Fields,
): LogParser<LogRecord<Fields> & { stats: GitDiffShortStat }> =>
  logParserOf('Git.LogParserWithStats', fields, ['--shortstat'], (rest) => ({
    stats: parseShortStatLine(rest) ?? { files: 0, additions: 0, deletions: 0 },
  }))

/** Only the paths. */
export const createLogParserWithFiles = <Fields extends LogFieldMap>(
  fields: Fields,
): LogParser<LogRecordWithFiles<Fields>> =>
  logParserOf('Git.createLogParserWithFiles', fields, ['--name-only'], (rest) => ({ files: parseFileNames(rest) }))

/** Every file with its status, original path, line counts and mode, and a submodule's commits. */
export const createLogParserWithChanges = <Fields extends LogFieldMap>(
  fields: Fields,
): LogParser<LogRecordWithFiles<Fields>> =>
  logParserOf('Git.LogParserWithChanges', fields, ['--raw', '--numstat', '--no-abbrev'], (rest) => ({
    files: parseChangeLines(rest),
  }))
