/*
 * Runs the graph view in a browser against a client made of plain functions, and checks the
 * camera, which histories are read and how waiting requests are listed. `openGraph` supplies
 * sessions and histories. The tests then click, or push stream frames into the query client, and
 * compare the camera's transform or the cards' places on screen. The camera can move over several
 * frames, so its transform is compared only after `cameraAtRest`.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { receiveSessionStreamFrame } from '#ui/session/transcript/stream/receive-frame.ts'
import { call, numbered, prompt } from '#ui/session/transcript/stream/testing/test-updates.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { AgentGraphView } from './agent-graph-view.tsx'

/**
 * Only some fields of a record are filled in, hence the cast through `unknown`. Code that reads
 * another field gets undefined here.
 */
const sessionOf = (id: string, state: string) =>
  ({
    id,
    state,
    adapterId: 'ada',
    adapterName: 'Ada',
    label: id,
    lastActivityAt: new Date().toISOString(),
  }) as unknown as SessionRecord
const ended = Array.from({ length: 200 }, (_, at) => sessionOf(`Old ${at}`, 'terminated'))
const live = ['Cart', 'Boat', 'Kite'].map((id) => sessionOf(id, 'running'))

/**
 * Throws while the canvas isn't in the page.
 */
const shown = () => document.querySelector<HTMLElement>('.react-transform-component')!.style.transform
/** Where the camera is once it has stood still for a while. */
async function cameraAtRest(): Promise<string> {
  let last = shown()
  // A change sets the count back, so the camera has to keep still for about 30 frames in a row.
  // For a camera that never rests, only the test's time limit ends the wait.
  for (let still = 0; still < 30; still++) {
    await new Promise(requestAnimationFrame)
    if (shown() !== last) still = 0
    last = shown()
  }
  return last
}

async function openGraph(client: {
  listSessions: () => Promise<SessionRecord[]>
  getSessionHistory: (id: string) => Promise<SessionHistoryPage>
}) {
  // Whether a card is in view and how far the graph is scaled down depend on the window, so its
  // size is fixed.
  await page.viewport(1200, 800)
  return openTestWindow({
    pages: {
      dashboard: () => (
        <div style={{ height: 700 }}>
          <AgentGraphView
            showRail={false}
            showTitle={false}
            inspector="beside"
            persist={false}
            defaultLiveOnly={false}
            collapsePastTurns={false}
            defaultDepth={5}
            defaultOrientation="horizontal"
          />
        </div>
      ),
    },
    client: {
      app: { listTasks: async () => [], getRepos: async () => [] },
      agent: { ...client, listPendingApprovals: async () => [] },
    },
  })
}
/**
 * `lastSeq` is the number of updates, so a frame that is pushed later has to be numbered from
 * `updates.length + 1`.
 */
const historyOf = (updates: Parameters<typeof numbered>[0]): SessionHistoryPage => ({
  epoch: 'log',
  lastSeq: updates.length,
  updates: numbered(updates),
  transcriptStatus: 'ok',
})

test('the person’s view stays while agents write and a card is chosen, and only live sessions are read', async () => {
  const written = [prompt('Mend the cart'), call('saw')]
  const read: string[] = []
  // `listSessions` reads this variable at each call, so a new value shows after the next refetch.
  let sessions = [...live, ...ended]
  const { queryClient } = await openGraph({
    listSessions: async () => sessions,
    async getSessionHistory(id) {
      read.push(id)
      return historyOf(written)
    },
  })
  // Sorted, because the reads may come in any order. The exact list also shows that none of the
  // 200 ended sessions was read.
  await expect.poll(() => read.toSorted()).toEqual(['Boat', 'Cart', 'Kite'])
  // The list has to be replaced before the query is invalidated, because that is what fetches it
  // again.
  sessions = live
  await queryClient.invalidateQueries({ queryKey: queryKeys.agentSessions() })

  const graph = page.getByRole('group', { name: 'Agent graph' })
  await expect.element(graph.getByRole('button', { name: /^saw/ }).first()).toBeInTheDocument()
  const whole = await cameraAtRest()
  await page.getByRole('button', { name: 'Zoom in' }).click()
  const chosen = await cameraAtRest()
  // Shows that zooming did move the camera. Without this, the later comparison with `chosen` would
  // prove little.
  expect(chosen).not.toBe(whole)

  const boat = graph.getByRole('button', { name: /^Boat/ }).element() as HTMLElement
  const changes = new MutationObserver(() => {})
  changes.observe(boat, { attributes: true, childList: true, subtree: true })
  // The history holds two updates, so this one gets number 3 and follows without a gap.
  const [entry] = numbered([call('paint')], written.length + 1)
  receiveSessionStreamFrame(queryClient, { sessionId: 'Kite', epoch: 'log', ...entry! })
  await expect.element(graph.getByRole('button', { name: /^paint/ })).toBeInTheDocument()
  expect(await cameraAtRest()).toBe(chosen)
  expect(changes.takeRecords()).toEqual([])

  // Choosing a card may move the camera sideways or up and down, so only the zoom is compared.
  const scaleOf = (transform: string) => /scale\(.*\)/.exec(transform)![0]
  boat.click()
  await expect.element(page.getByRole('complementary', { name: 'Boat' })).toBeVisible()
  expect(scaleOf(await cameraAtRest())).toBe(scaleOf(chosen))
  await page.getByRole('button', { name: 'Close' }).click()
  expect(scaleOf(await cameraAtRest())).toBe(scaleOf(chosen))
})

test('a graph that is too large to be read at once begins where an agent works, and follows it', async () => {
  const written = [prompt('Fly the kite')]
  // The running session is number 21 of 41, so a camera that simply began at either end of the
  // list would not show it.
  const sessions = [...ended.slice(0, 20), sessionOf('Kite', 'running'), ...ended.slice(20, 40)]
  const { queryClient } = await openGraph({
    listSessions: async () => sessions,
    getSessionHistory: async () => historyOf(written),
  })
  const graph = page.getByRole('group', { name: 'Agent graph' })
  const canvas = () => graph.element().getBoundingClientRect()
  const isReadable = (name: RegExp) => {
    // `query` gives null for a card that isn't drawn, so the poll can go on.
    const card = graph.getByRole('button', { name }).query() as HTMLElement | null
    if (!card) return false
    const { top, bottom, left, right, height } = card.getBoundingClientRect()
    const isInView =
      top >= canvas().top && bottom <= canvas().bottom && left >= canvas().left && right <= canvas().right
    // The measured height includes the camera's scale and `offsetHeight` doesn't, so their ratio
    // is the scale. A card 100 high measures 85 at scale 0.85 and passes; at 0.5 it measures 50
    // and fails.
    return isInView && height > card.offsetHeight * 0.8
  }
  await expect.poll(() => isReadable(/^Fly the kite/)).toBe(true)

  for (let at = 0; at < 40; at++) {
    const [entry] = numbered([call(`knot ${at}`)], written.length + 1 + at)
    receiveSessionStreamFrame(queryClient, { sessionId: 'Kite', epoch: 'log', ...entry! })
  }
  await expect.poll(() => isReadable(/^knot 39/)).toBe(true)

  const showAll = page.getByRole('button', { name: 'Show all of it' })
  await showAll.click()
  await cameraAtRest()
  const seen = [...graph.element().querySelectorAll('[data-node]')].map((card) => card.getBoundingClientRect())
  // 41 sessions and 40 knots are 81 cards, just over the bound.
  expect(seen.length).toBeGreaterThan(80)
  expect(seen.every(({ top, bottom }) => top >= canvas().top && bottom <= canvas().bottom)).toBe(true)
  // The second click turns showing everything off again, and the camera goes back to the newest
  // call.
  await showAll.click()
  await expect.poll(() => isReadable(/^knot 39/)).toBe(true)
})

test('what waits is listed with its session, also while the graph shows sessions alone', async () => {
  // Both sessions get this same request, so only the session's name tells the two entries apart.
  const asked: SessionUpdate = {
    type: 'permission_request',
    requestId: 'p',
    toolCall: { toolCallId: 'push', title: 'git push' },
    options: [{ optionId: 'yes', name: 'Yes', kind: 'allow_once' }],
  }
  await openGraph({
    listSessions: async () => [sessionOf('Cart', 'waiting'), sessionOf('Boat', 'waiting')],
    getSessionHistory: async () => historyOf([prompt('Send it'), asked]),
  })
  const waiting = page.getByRole('region', { name: '2 things wait for you' })
  await expect.element(waiting.getByRole('button', { name: 'git push Boat' })).toBeVisible()
  // A smaller depth folds the prompt and what lies below it, while the list is made from the graph
  // with its folded nodes.
  await userEvent.fill(page.getByRole('slider', { name: 'Depth' }), '2')
  await expect.element(page.getByRole('group', { name: 'Agent graph' }).getByText('Send it')).not.toBeInTheDocument()
  // The request's own card is folded now, so the nearest drawn ancestor is selected. That is the
  // session, which is why the pane is named 'Boat'.
  await waiting.getByRole('button', { name: 'git push Boat' }).click()
  await expect.element(page.getByRole('complementary', { name: 'Boat' })).toBeVisible()
})
