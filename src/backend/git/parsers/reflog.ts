import { _GitReflogRecord } from '#backend/git/records/reflog-record.ts'
import { createLogParser, type LogParser } from './log.ts'
import { timedParse } from './timed-parse.ts'

export interface GitReflog {
  repoPath: string
  records: _GitReflogRecord[]
  count: number
  /** Entries read, which is where the next page begins. */
  total: number
  limit: number
  hasMore: boolean
  more?: (limit: number | undefined) => Promise<GitReflog>
}

interface ReflogEntry {
  sha: string
  selector: string
  subject: string
}

export const reflogParser: LogParser<ReflogEntry> = createLogParser({ sha: '%H', selector: '%gD', subject: '%gs' })

const isHeadSelector = (ref: string) => /(?:^|\/)HEAD$/.test(ref)

/**
 * Reads `git log --walk-reflogs --date=iso8601`, keeping the actions whose word is among `commands`. A record is
 * complete once the entry after it tells where it moved from. A limit of 0 is none.
 */
export function parseRefLog(
  parser: LogParser<ReflogEntry>,
  data: string,
  repoPath: string,
  commands: readonly string[],
  limit: number,
  totalLimit: number,
): GitReflog | undefined {
  function parse(output: string): GitReflog {
    const records: _GitReflogRecord[] = []
    let total = 0
    let pending: { record: _GitReflogRecord; date: string } | undefined
    let head: { ref: string; date: string; sha: string } | undefined

    for (const { sha, selector, subject } of parser.parse(output)) {
      const [, ref, date] = /^(.*?)@\{(.*)\}/.exec(selector) ?? []
      if (ref === undefined || date === undefined) continue
      const [, command = '', commandArgs, details] = /^([^ :]*)(?: ([^:]*))?(?::\s*(.*))?$/s.exec(subject) ?? []
      total++

      if (pending?.record.sha === sha) {
        // One action is written to HEAD's reflog and to its branch's. The branch's entry says more.
        if (date !== pending.date || !isHeadSelector(pending.record.selector) || isHeadSelector(ref)) continue
      } else if (pending) {
        const { record } = pending
        const isNamedByHead = head?.date === pending.date && head.sha === record.sha && isHeadSelector(record.selector)
        record.update(sha, isNamedByHead ? head?.ref : undefined)
        pending = undefined
        if (records.push(record) === limit) break
      }

      if (command === 'HEAD') head = { ref, date, sha }
      if (!commands.includes(command)) continue
      const init = { repoPath, sha, selector: ref, date: new Date(date), command, commandArgs }
      pending = { record: new _GitReflogRecord({ ...init, details: details || undefined }), date }
    }

    const count = records.length
    const hasMore = (limit !== 0 && count >= limit) || (totalLimit !== 0 && total >= totalLimit)
    return { repoPath, records, count, total, limit, hasMore }
  }
  return timedParse(`Git.parseRefLog(${repoPath})`, data, parse, ({ count }) => `${count} records`)
}
