/*
 * Renders a whole session view in a browser test and gives the test handles to drive it. A test
 * log holds the updates and answers the view's history requests, while search answers are fixed.
 * After rendering, a test can add updates either as received frames or unseen, so that the view
 * must read them again. The helpers at the end look at what the page really shows: the ranges
 * painted as search highlights, and whether one of them is in sight.
 */
import { vi } from 'vitest'
import { page } from 'vitest/browser'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import '#ui/shell/theme/base.css'
import { SessionViewHost } from '#ui/session/view/session-view-host.tsx'
import { noSurroundings, renderView, sessionOf } from '#ui/session/view/testing/test-view.tsx'
import { readingPlaceOf } from '../reading/reading-place.ts'
import { receiveSessionStreamFrame } from '../stream/receive-frame.ts'
import { createTestLog } from '../stream/testing/test-backend.ts'
import { call, end, prompt, say } from '../stream/testing/test-updates.ts'

/** For tests: a session's view over a back end that has its whole log. */

const sentence = 'The draft is stored on every key, and the older one comes back a moment later. '

/** Each turn is a prompt, a reply, and a few steps between them that are folded into one row. */
const turn = (index: number): SessionUpdate[] => [
  prompt(`${index}: why does the composer lose letters?`),
  call(`read-${index}`, { title: `Read part ${index}`, kind: 'read', status: 'completed' }),
  call(`run-${index}`, { title: `Run step ${index}`, kind: 'execute', status: 'completed' }),
  say(sentence.repeat(1 + (index % 7))),
  end(),
]
/**
 * Each turn gives five updates, so turns(3) has 15. Replies are one to seven sentences long,
 * depending on the index, which makes the row heights differ in a repeatable way.
 */
export const turns = (count: number) => Array.from({ length: count }, (_, index) => turn(index)).flat()

const searchStatus = {
  available: true,
  activated: true,
  backfill: { running: false, sessionsDone: 0, sessionsTotal: 0 },
}

interface ConversationOptions {
  /** To where the conversation was last read. What another test has read is no such place. */
  comesBack?: boolean
  /**
   * How many rows the back end puts on a page; when it is left out, the test log's own default
   * holds.
   */
  pageRows?: number
  session?: Partial<SessionRecord>
  /**
   * Requests that replace or add to the ones below, as they are spread last.
   */
  agent?: FakeRequests['agent']
}

export async function openConversation(
  log: readonly SessionUpdate[],
  { comesBack = false, pageRows, session, agent }: ConversationOptions = {},
) {
  // Has to happen before the view is rendered, because the reading place outlives a single test
  // and the view would open where another test had left it.
  if (!comesBack) readingPlaceOf('session', null).write('end')
  const backend = createTestLog(log, pageRows === undefined ? {} : { pageRows })
  // A spy that finds nothing. It is returned to the test, which can check the calls or give other
  // answers.
  const searchSessionTranscript = vi.fn<BackendClient['agent']['searchSessionTranscript']>(async () => ({
    anchors: [],
    truncated: false,
  }))
  const view = await renderView({
    session: sessionOf({ id: 'session', ...session }),
    app: { track: async () => {} },
    agent: {
      getSessionHistory: backend.agent.getSessionHistory,
      getSessionHistoryEarlier: backend.agent.getSessionHistoryEarlier,
      getSessionHistoryAround: backend.agent.getSessionHistoryAround,
      getSubagentHistory: backend.agent.getSubagentHistory,
      searchSessionTranscript,
      transcriptSearchOpened: async () => searchStatus,
      transcriptSearchStatus: async () => searchStatus,
      ...agent,
    },
    draw: (session) => <SessionViewHost {...noSurroundings} session={session} active />,
  })
  return {
    ...view,
    searchSessionTranscript,
    /** The agent writes on while the page hears nothing, and has to read it. */
    writeUnseen: async (...updates: SessionUpdate[]) => {
      // The frames that `append` returns are dropped on purpose: only the invalidated query leads
      // the view to the new rows.
      backend.append(...updates)
      await view.queryClient.invalidateQueries({ queryKey: queryKeys.sessionStream('session') })
    },
    receive: (...updates: SessionUpdate[]) => {
      // Here the same frames go into the query cache one by one, in the order of the log.
      for (const frame of backend.append(...updates)) receiveSessionStreamFrame(view.queryClient, frame)
    },
  }
}

export const findField = () => page.getByRole('textbox', { name: 'Find in conversation' })
export const painted = (name: string) =>
  [...(CSS.highlights.get(name) ?? [])].map((range) => {
    // A highlight may hold static ranges, which have no getBoundingClientRect. A live copy with
    // the same ends can be measured.
    const live = new Range()
    live.setStart(range.startContainer, range.startOffset)
    live.setEnd(range.endContainer, range.endOffset)
    return live
  })
/**
 * Undefined while no match is active, which isInSight takes as not in sight.
 */
export const activeMatch = () => painted('chat-search-active')[0]

/** Whether the person sees the match: no scrolling box around it hides it. */
export function isInSight(range: Range | undefined): boolean {
  if (!range) return false
  const { left, top, width, height } = range.getBoundingClientRect()
  // Tests only the middle of the match: for a box at left 100 and 40 wide, x is 120. The result is
  // null outside the window, and another element when something covers the text or a scrolling box
  // cuts it off.
  const element = document.elementFromPoint(left + width / 2, top + height / 2)
  return element !== null && element.contains(range.startContainer)
}
