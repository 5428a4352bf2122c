import type { SequencedUpdate, SessionStreamFrame } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
/* oxlint-disable no-restricted-imports -- it reads logs as the back end does */
import { appendRows, createHistoryIndex } from '#backend/agents/sessions/manager/history/pages/history-index.ts'
import {
  readPage,
  readSubagentPage,
  type HistoryRequest,
} from '#backend/agents/sessions/manager/history/pages/log-pages.ts'
import type { PagedLog } from '#backend/agents/sessions/manager/history/pages/paged-log.ts'
import { describeEntry, startOfLog } from '#backend/storage/session-log/entry-index.ts'
import type { IndexedRow } from '#backend/storage/session-log/log-index.ts'
/* oxlint-enable no-restricted-imports */
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { HistoryReader } from '../history/live-stream.ts'
import { numbered } from './test-updates.ts'

type Agent = BackendClient['agent']

/**
 * For tests: a back end that has one session's log and answers as much of it as it is told to, together with the earlier
 * rows that this part needs.
 */
export function createTestLog(updates: readonly SessionUpdate[] = [], { pageRows = Infinity } = {}) {
  const log = {
    epoch: 'log',
    pageRows,
    reads: [] as string[],
    rows: numbered(updates),
    /** Between an answer's making and its arrival. */
    onTheWay: async (): Promise<void> => {},
  }
  const queryClient = createPageQueryClient()

  /** Every row weighs the same, so that a budget is a number of rows. */
  const open = (): PagedLog => {
    const index = createHistoryIndex()
    appendRows(index, describe(log.rows))
    return { epoch: log.epoch, logId: 'log', index, tail: [], read: (rows) => rows.map((row) => log.rows[row - 1]!) }
  }
  const read = (request: HistoryRequest) => readPage(open(), request, { budgetBytes: log.pageRows })
  const agent = {
    async getSessionHistory(_id, since) {
      log.reads.push(since ? `since ${since.sinceSeq}` : 'latest')
      const answer = read({ since })
      await log.onTheWay()
      return answer
    },
    async getSessionHistoryEarlier(_id, earlier) {
      log.reads.push(`before ${earlier.beforeSeq}`)
      return read({ earlier })
    },
    async getSessionHistoryAround(_id, { around, later }) {
      if (around && 'rowId' in around) {
        log.reads.push(`around ${around.rowId}`)
        return read({ around })
      }
      if (!later || !('afterSeq' in later)) throw new Error('The page asks for nothing')
      log.reads.push(`after ${later.afterSeq}`)
      return read({ later })
    },
    async getSubagentHistory(_id, toolCallId, before) {
      log.reads.push(`subagent ${toolCallId}`)
      return readSubagentPage(open(), toolCallId, before, { budgetBytes: log.pageRows })
    },
  } as Partial<Agent> as Agent
  const reader: HistoryReader = { queryClient, agent, sessionId: 'session' }

  return Object.assign(log, {
    queryClient,
    agent,
    reader,
    /** Adds to the log, and answers what is pushed of it. */
    append(...more: SessionUpdate[]): SessionStreamFrame[] {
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

function describe(rows: readonly SequencedUpdate[]): IndexedRow[] {
  let context = startOfLog
  return rows.map(({ seq, update }) => {
    const { cut, refs, ...described } = describeEntry(context, update)
    ;({ context } = described)
    return { rowId: seq, bytes: 1, cut, refs }
  })
}
