/*
 * Shows the graph of ten running agents and offers `window.bench`, through which a driver measures
 * its frames. Sessions and their streams are put into the query cache before the first render, so
 * the graph starts full. For the graph, `hold` comes first and `pan` once per frame. For
 * comparison, `drawPlain` replaces the page by boxes, which `movePlain` then moves. Both kinds of
 * frame share the position and the frame counter, and both end with `painted`.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { createRoot } from 'react-dom/client'
import type { SessionRecord } from '#common/session/record.ts'
import { AgentGraphView } from '#ui/session/graph/view/agent-graph-view.tsx'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { receiveSessionStreamFrame } from '#ui/session/transcript/stream/receive-frame.ts'
import { call, fold, numbered, prompt, say } from '#ui/session/transcript/stream/testing/test-updates.ts'
import '#ui/shell/theme/base.css'

// The graph of ten agents at work: each has had so many prompts that there are 5,000 cards in all.

const sessionIds = Array.from({ length: 10 }, (_, at) => `session-${at}`)
/**
 * 10 sessions × 166 turns × 3 updates make 4,980, close to the 5,000 cards wanted.
 */
const turnsEach = 166

const queryClient = createPageQueryClient()
const turn = (at: number) => [
  prompt(`${at}: mend the cart`),
  call(`read ${at}`, { title: `Read part ${at}`, kind: 'read', status: 'completed' }),
  call(`edit ${at}`, { title: `Mend part ${at}`, kind: 'edit', status: 'completed' }),
]
const updates = Array.from({ length: turnsEach }, (_, at) => turn(at)).flat()
const lastSeqs = new Map(
  sessionIds.map((sessionId) => {
    // All sessions start with the same content. The epoch has to match the one that `write` sends,
    // so that new frames continue this stream.
    const stream = { ...fold(updates), epoch: 'log' }
    queryClient.setQueryData(queryKeys.sessionStream(sessionId), stream)
    return [sessionId, stream.lastSeq]
  }),
)
const at = new Date().toISOString()
const sessions = sessionIds.map((id) => ({
  id,
  taskId: '',
  repoId: 'repo',
  adapterId: 'ada',
  adapterName: 'Ada',
  label: id,
  state: 'running',
  strategy: 'acp',
  worktreePath: '/work',
  createdAt: at,
  lastActivityAt: at,
})) as unknown as SessionRecord[]
// These lists are filled, even where empty, so that the view finds them in the cache: the fake
// client is only given an answer for the settings.
queryClient.setQueryData(queryKeys.agentSessions(), sessions)
queryClient.setQueryData(queryKeys.tasks(), [])
queryClient.setQueryData(queryKeys.repos(), [])
queryClient.setQueryData(queryKeys.pendingApprovals(), [])
const client = fakeClient({ app: { getSettings: async () => [] } })

/**
 * An animation callback runs before its frame is drawn. A message posted from there arrives as a
 * task of its own afterwards, so the time includes style, layout and paint of that frame.
 */
function painted(): Promise<number> {
  const { promise, resolve } = Promise.withResolvers<number>()
  requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => resolve(performance.now())
    port2.postMessage(null)
  })
  return promise
}

/**
 * Adds one entry to each of the ten sessions. The number is one above the last and is stored
 * again, so the next call goes on from there without a gap or a repeat.
 */
function write(): void {
  for (const sessionId of sessionIds) {
    const seq = lastSeqs.get(sessionId)! + 1
    lastSeqs.set(sessionId, seq)
    const [entry] = numbered([say('another word ')], seq)
    receiveSessionStreamFrame(queryClient, { sessionId, epoch: 'log', ...entry! })
  }
}

const findSurface = () => document.querySelector('.react-transform-wrapper')!
/**
 * `buttons: 1` tells a move that the left button is still down, as in a drag. Only x changes; y
 * stays at 400.
 */
const pointer = (target: EventTarget, type: string, x: number) =>
  target.dispatchEvent(
    new MouseEvent(type, { clientX: x, clientY: 400, button: 0, buttons: 1, bubbles: true, cancelable: true }),
  )

/**
 * `movePlain` subtracts this same 600, so the boxes start without an offset.
 */
let x = 600
/**
 * Counts over both kinds of frame. Of every 50, the first 25 go right and the rest left: with 4 px
 * a frame, x goes from 600 to 700 and back.
 */
let frames = 0
/** Moves to and fro, so that as much stays in view. */
const step = (px: number) => (x += frames++ % 50 < 25 ? px : -px)
/**
 * Empty until `drawPlain` has run, which therefore has to come before `movePlain`.
 */
let boxes: HTMLElement | undefined
export const bench = {
  /** How long a frame takes in which the person pans and all agents write, in milliseconds. */
  async pan(px: number) {
    const started = performance.now()
    // The writes come before the move, so that one frame has to show both.
    write()
    step(px)
    pointer(window, 'mousemove', x)
    return (await painted()) - started
  },
  /** A frame that moves as many plain boxes. */
  async movePlain(px: number) {
    const started = performance.now()
    step(px)
    boxes!.style.transform = `translate(${x - 600}px, 0)`
    return (await painted()) - started
  },
  // Presses at the present x, so the first `pan` after it moves by just its own step.
  hold: () => void pointer(findSurface(), 'mousedown', x),
  countVisible: () =>
    [...document.querySelectorAll('[data-node]')].filter((card) => {
      const { left, right, top, bottom } = card.getBoundingClientRect()
      // A card counts as soon as part of it lies in the window.
      return right > 0 && left < innerWidth && bottom > 0 && top < innerHeight
    }).length,
  // Takes the graph out of the document, so the graph has to be measured before. Boxes stand eight
  // to a row: box 10 gets left 2 × 140 = 280 and top 50. They share one parent, so a single
  // transform moves them all.
  drawPlain(count: number) {
    boxes = document.createElement('div')
    for (let index = 0; index < count; index++) {
      const box = document.createElement('div')
      box.textContent = `Box ${index}`
      box.style.cssText = `position:absolute;left:${(index % 8) * 140}px;top:${Math.floor(index / 8) * 50}px;width:120px;height:40px;border:1px solid`
      boxes.append(box)
    }
    document.body.replaceChildren(boxes)
  },
}
Object.assign(window, { bench })

// Comes last, when the cache is filled and `bench` can be reached.
createRoot(document.querySelector('#root')!).render(
  <QueryClientProvider client={queryClient}>
    <BackendClientProvider value={client}>
      <TooltipProvider>
        <AgentGraphView
          scope={{ sessionIds }}
          showRail={false}
          showTitle={false}
          inspector="overlay"
          persist={false}
          defaultLiveOnly={false}
          collapsePastTurns={false}
          defaultDepth={5}
          defaultOrientation="horizontal"
        />
      </TooltipProvider>
    </BackendClientProvider>
  </QueryClientProvider>,
)
