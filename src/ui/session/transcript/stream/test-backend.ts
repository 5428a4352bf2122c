/*
 * Simulates the back end's history reads on a log held in memory. `describe` derives the
 * references of each entry, `page` cuts out a range and `closureOf` adds the earlier rows that it
 * depends on. The agent's methods, the reader and `append` all share one mutable `log`, so a
 * change that a test makes to its fields counts from the next read on. Each read is also noted in
 * `reads`, which shows what was asked for and in which order.
 */
import type { SequencedUpdate, SessionHistoryPage, SessionStreamFrame } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
// oxlint-disable-next-line no-restricted-imports -- it stands in for the back end
import { describeEntry, startOfLog, type EntryDescriptor } from '#backend/storage/session-log/entry-index.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { HistoryReader } from './history/live-stream.ts'
import { numbered } from './test-updates.ts'

type Agent = BackendClient['agent']

/**
 * For tests: a back end that has one session's log and answers as much of it as it is told to, together with the earlier
 * rows that this part needs.
 */
export function createTestLog(updates: readonly SessionUpdate[] = [], { pageRows = Infinity } = {}) {
  // `Object.assign` below returns this same object, so setting `epoch`, `pageRows` or `onTheWay`
  // on the result reaches the agent. With the default `pageRows` of `Infinity`, a page starts at
  // minus infinity, which `page` raises to 0.
  const log = {
    epoch: 'log',
    pageRows,
    reads: [] as string[],
    rows: numbered(updates),
    /** Between an answer's making and its arrival. */
    onTheWay: async (): Promise<void> => {},
  }
  const queryClient = createPageQueryClient()

  // `from` is exclusive and `to` inclusive, counted in sequence numbers from 1. With 10 rows and
  // `pageRows` 4, the latest page is `page(6, 10)`: it has rows 7 to 10, `baseSeq` 6 and
  // `earlier.beforeSeq` 6. Reading before 6 then gives `page(2, 6)` with rows 3 to 6.
  function page(from: number, to: number, members: Partial<SessionHistoryPage> = {}): SessionHistoryPage {
    const { epoch, rows } = log
    const descriptors = describe(rows)
    const baseSeq = Math.max(0, from)
    const starts = descriptors.slice(0, baseSeq).filter(({ cut }) => cut === 2)
    return {
      epoch,
      lastSeq: rows.length,
      updates: rows.slice(baseSeq, to),
      baseSeq,
      closure: closureOf(rows, descriptors, baseSeq, to),
      turnsBefore: starts.length,
      earlier: baseSeq > 0 ? { beforeSeq: baseSeq } : null,
      later: to < rows.length ? { afterSeq: to } : null,
      ...members,
    }
  }

  const latest = () => page(log.rows.length - log.pageRows, log.rows.length)
  // The cast lets this pass as a whole agent, but only the methods below exist, and calling
  // another one throws.
  const agent = {
    async getSessionHistory(_id, since) {
      log.reads.push(since ? `since ${since.sinceSeq}` : 'latest')
      const { rows, epoch } = log
      const isKnown = since?.epoch === epoch
      // The answer is made before the wait, so rows appended while it is on its way are missing
      // from it. An unknown epoch gets the latest page instead of the rows since a number.
      const answer = isKnown ? { epoch, lastSeq: rows.length, updates: rows.slice(since.sinceSeq) } : latest()
      await log.onTheWay()
      return answer
    },
    async getSessionHistoryEarlier(_id, { epoch, beforeSeq }) {
      log.reads.push(`before ${beforeSeq}`)
      return epoch === log.epoch ? page(beforeSeq - log.pageRows, beforeSeq) : latest()
    },
    async getSessionHistoryAround(_id, { around, later }) {
      if (around && 'rowId' in around) {
        log.reads.push(`around ${around.rowId}`)
        const half = Math.floor(log.pageRows / 2)
        // The row's id is used as its sequence number. With `pageRows` 4 and row 5, this is
        // `page(3, 7)`, so rows 4 to 7.
        return page(around.rowId - half, Math.min(log.rows.length, around.rowId + half), { anchorSeq: around.rowId })
      }
      const afterSeq = later && 'afterSeq' in later ? later.afterSeq : 0
      log.reads.push(`after ${afterSeq}`)
      return page(afterSeq, Math.min(log.rows.length, afterSeq + log.pageRows))
    },
    async getSubagentHistory(_id, toolCallId) {
      log.reads.push(`subagent ${toolCallId}`)
      const own = `p:${toolCallId}`
      const descriptors = describe(log.rows)
      // These rows can have gaps between their numbers, although `baseSeq` is 0.
      const updates = log.rows.filter((_, place) => descriptors[place]!.refs.includes(own))
      return { epoch: log.epoch, lastSeq: log.rows.length, updates, baseSeq: 0 }
    },
  } as Partial<Agent> as Agent
  const reader: HistoryReader = { queryClient, agent, sessionId: 'session' }

  return Object.assign(log, {
    queryClient,
    agent,
    reader,
    /** Adds to the log, and answers what is pushed of it. */
    append(...more: SessionUpdate[]): SessionStreamFrame[] {
      // Numbering goes on after the last row, which keeps a row's index one below its number, as
      // the slices in `page` require.
      const added = numbered(more, log.rows.length + 1)
      log.rows.push(...added)
      return added.map((row) => frameOf(log.epoch, row))
    },
  })
}

export const frameOf = (epoch: string, row: SequencedUpdate): SessionStreamFrame => ({
  sessionId: 'session',
  epoch,
  ...row,
})

function describe(rows: readonly SequencedUpdate[]): EntryDescriptor[] {
  // Each description depends on the context left by the entries before it, so callers describe the
  // whole log and slice afterwards.
  let context = startOfLog
  return rows.map(({ update }) => {
    const described = describeEntry(context, update)
    ;({ context } = described)
    return described
  })
}

/** Everything before the page that shares something with it, with an open request or with the plan. */
function closureOf(rows: SequencedUpdate[], descriptors: EntryDescriptor[], base: number, end: number) {
  const needed = new Set(['plan', 'approve', ...descriptors.slice(base, end).flatMap(({ refs }) => refs)])
  // Requests from before the page are needed whether or not the page mentions them.
  for (const { refs } of descriptors.slice(0, base)) {
    for (const ref of refs) if (/^(req|q|close):/.test(ref)) needed.add(ref)
  }
  // Repeats until a pass adds nothing, since a row that becomes needed can bring in further
  // references. If a row with `tc:b` and `p:a` is needed for `tc:b`, it adds `tc:a`, so the parent
  // call is included too. It doesn't add `p:a`, which would draw in the parent's other children.
  for (let size = 0; size < needed.size;) {
    size = needed.size
    for (const { refs } of descriptors.slice(0, base)) {
      if (refs.some((ref) => needed.has(ref))) for (const ref of refs) needed.add(ref.replace(/^p:/, 'tc:'))
    }
  }
  return rows.slice(0, base).filter((_, place) => descriptors[place]!.refs.some((ref) => needed.has(ref)))
}
