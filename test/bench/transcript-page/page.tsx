import { QueryClientProvider } from '@tanstack/react-query'
import { createRoot } from 'react-dom/client'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { Conversation } from '#ui/session/transcript/conversation.tsx'
import type { TranscriptStart } from '#ui/session/transcript/reading/reading-place.ts'
import { useTranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import { TranscriptView } from '#ui/session/transcript/rows/transcript.tsx'
import { receiveSessionStreamFrame } from '#ui/session/transcript/stream/receive-frame.ts'
import { call, end, fold, numbered, prompt, say } from '#ui/session/transcript/stream/testing/test-updates.ts'
import { useSessionTranscript } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import '#ui/shell/theme/base.css'

// A session as its view shows it, with as many rows as the address asks for: `?rows=5000`.

const sessionId = 'session'
const rowCount = Number(new URLSearchParams(location.search).get('rows'))
const answer = 'The draft is stored on every key, and the older one comes back a moment later. '

const turn = (index: number) => [
  prompt(`${index}: why does the composer lose letters?`),
  call(`${index}`, { title: `Read part ${index}`, status: 'completed' }),
  say(answer.repeat(1 + (index % 7))),
  end(),
]
const updates: SessionUpdate[] = Array.from({ length: rowCount / 3 }, (_, index) => turn(index)).flat()
const queryClient = createPageQueryClient()
let stream = { ...fold([...updates, prompt('And now?')]), epoch: 'log' }
queryClient.setQueryData(queryKeys.sessionStream(sessionId), stream)

const session = { id: sessionId, worktreePath: '/work' } as SessionRecord
const noIndex = {
  available: false,
  activated: false,
  backfill: { running: false, sessionsDone: 0, sessionsTotal: 0 },
}
const client = fakeClient({
  app: { getSettings: async () => [] },
  agent: { transcriptSearchOpened: async () => noIndex, transcriptSearchStatus: async () => noIndex },
})

/** Opens the find bar. */
const start = createPageValue<TranscriptStart | null>(null)

function Session() {
  const transcript = useSessionTranscript(sessionId)
  const rows = useTranscriptRows(transcript)
  return (
    <TranscriptView>
      <Conversation
        session={session}
        active
        start={usePageValue(start)}
        onStartApplied={() => start.set(null)}
        transcript={transcript}
        rows={rows}
        turnActive
      />
    </TranscriptView>
  )
}

/** The next time at which everything is drawn. */
function painted(): Promise<number> {
  const { promise, resolve } = Promise.withResolvers<number>()
  requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => resolve(performance.now())
    port2.postMessage(null)
  })
  return promise
}

async function timeUntilShown(text: string, show: () => void): Promise<number> {
  const started = performance.now()
  show()
  for (;;) {
    const now = await painted()
    if (document.body.textContent.includes(text)) return now - started
  }
}

/** What stands only in the last prompt but one, as somebody types it: all rows are looked through for each letter. */
const lookedFor = `${updates.length / 4 - 1}: why does the composer`
let keys = 0
const nextQuery = () => lookedFor.slice(0, 6 + (keys++ % (lookedFor.length - 6)))

const findField = () => document.querySelector<HTMLInputElement>('search input')

/** Types into a field as a key does. */
function type(field: HTMLInputElement, text: string): void {
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text)
  field.dispatchEvent(new InputEvent('input', { bubbles: true }))
}

const lowerCased = updates.map((update) => JSON.stringify(update).toLowerCase())

let lines = 0
export const bench = {
  /** The time from a line of the agent to its pixels, in milliseconds. */
  receiveLine() {
    const text = `Line ${lines++} of the answer, with a few more words to it.`
    const [entry] = numbered([say(`${text}${lines % 5 === 0 ? '\n\n' : '\n'}`)], stream.lastSeq + 1)
    stream = { ...stream, lastSeq: stream.lastSeq + 1 }
    return timeUntilShown(text, () => {
      receiveSessionStreamFrame(queryClient, { sessionId, epoch: 'log', ...entry! })
    })
  },
  /** Sets the same text in a page that holds nothing else. */
  setText() {
    const text = `Line ${lines++} of the answer, with a few more words to it.`
    return timeUntilShown(text, () => {
      document.querySelector('p')!.append(text, document.createElement('br'))
    })
  },
  /** The time from a key in the find bar to its match on screen, in milliseconds. */
  async findKey() {
    if (!findField()) {
      start.set({ query: 'why', anchorSeq: null })
      while (!findField()) await painted()
    }
    const query = nextQuery()
    const started = performance.now()
    type(findField()!, query)
    for (;;) {
      const now = await painted()
      const [match] = CSS.highlights.get('chat-search-active') ?? []
      const text = match?.startContainer.textContent?.slice(match.startOffset, match.endOffset)
      if (text === query.trim()) return now - started
    }
  },
  /** The bare search through the same text, and a frame. */
  async scan() {
    const query = nextQuery()
    const started = performance.now()
    const found = lowerCased.filter((text) => text.indexOf(query) !== -1)
    document.body.dataset.found = `${found.length}`
    return (await painted()) - started
  },
  /** How long a frame takes in which the person scrolls, in milliseconds. */
  async scroll(px: number) {
    const list = document.querySelector('[role="region"]')!
    const started = performance.now()
    list.scrollTop += px
    return (await painted()) - started
  },
}
Object.assign(window, { bench })

const root = document.querySelector('#root')!
if (rowCount === 0) root.append(document.createElement('p'))
else {
  createRoot(root).render(
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <Session />
      </BackendClientProvider>
    </QueryClientProvider>,
  )
}
