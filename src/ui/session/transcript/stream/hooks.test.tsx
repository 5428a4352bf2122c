/*
 * Renders a transcript, a queue counter and a subagent panel over one query cache with a fake
 * client, and checks that read history and pushed frames end up in the same view. The history page
 * starts at the third of five entries, later frames are pushed straight into the cache, and at the
 * end the button reads the first two entries. In between, the test compares object identity and
 * draw counts, to show that streamed words leave the rows and the queue alone.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { SessionHistoryPage, SequencedUpdate } from '#common/session/stream.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { receiveSessionStreamFrame } from './receive-frame.ts'
import type { TranscriptViewModel } from './stream-state.ts'
import { call, end, inside, numbered, outline, prompt, say } from './testing/test-updates.ts'
import { useEarlierPages, useSessionPages, useSubagentPanel, useSubagentToolCall } from './use-history-pages.ts'
import { useSessionStream, useSessionTranscript } from './use-session-transcript.ts'

const log = numbered([prompt('Old'), end(), prompt('New'), call('sub'), say('a', 's', inside('sub'))])

test('a view reads a session, follows its words without new rows, and pages back', async () => {
  const queryClient = createPageQueryClient()
  // The first read fails and later ones succeed, so that one test covers both the error on the
  // button and the retry.
  const getSessionHistoryEarlier = vi
    .fn<() => Promise<SessionHistoryPage>>()
    .mockRejectedValueOnce(new Error('No connection'))
    .mockResolvedValue({ epoch: 'log', lastSeq: 5, updates: log.slice(0, 2), baseSeq: 0 })
  const agent = {
    // `baseSeq: 2` says that two entries come before this page, which is what makes the button
    // usable at first.
    getSessionHistory: async () => ({ epoch: 'log', lastSeq: 5, updates: log.slice(2), baseSeq: 2, turnsBefore: 1 }),
    getSessionHistoryEarlier,
    getSubagentHistory: async () => ({ epoch: 'log', lastSeq: 5, updates: log.slice(3) }),
  }
  const client = fakeClient({ agent })
  const push = (...entries: SequencedUpdate[]) => {
    for (const entry of entries) receiveSessionStreamFrame(queryClient, { sessionId: 's', epoch: 'log', ...entry })
  }

  let model: TranscriptViewModel | undefined
  let queueDraws = 0
  function Transcript() {
    model = useSessionTranscript('s')
    const pages = useEarlierPages(useSessionPages('s', model.baseSeq))
    const words = model.streamingPreview?.content.map((part) => (part.type === 'text' ? part.text : '')).join('')
    return (
      <>
        <p>{[...outline(model.messages), words].join(', ')}</p>
        <button disabled={!pages.hasEarlier} onClick={() => void pages.loadEarlier()}>
          {pages.error?.message ?? 'earlier'}
        </button>
      </>
    )
  }
  function Queue() {
    queueDraws++
    return useSessionStream('s', (stream) => stream.queuedPrompts).data?.length ?? 0
  }
  function Panel() {
    const { panel } = useSubagentPanel('s', 'sub')
    return <p>{`${panel?.served} ${useSubagentToolCall('s', 'sub')?.title}`}</p>
  }
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <Transcript />
        <Queue />
        <Panel />
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  await expect.element(screen.getByText('user: New, sub in_progress, sub/agent: a')).toBeVisible()
  await expect.element(screen.getByText('true sub')).toBeVisible()

  push(...numbered([say('Hel')], 6))
  await expect.element(screen.getByText('Hel', { exact: false }).first()).toBeVisible()
  // The reply's row keeps the words it began with, 'Hel', while the preview grows to 'Hello!'.
  // That is why the text below holds both, and why these objects must stay identical when 'lo' and
  // '!' arrive.
  const { messages, transcriptToolCalls } = model!
  const drawn = queueDraws
  push(...numbered([say('lo'), say('!')], 7))
  await expect.element(screen.getByText('agent: Hel, Hello!', { exact: false })).toBeVisible()
  expect(model!.messages).toBe(messages)
  expect(model!.transcriptToolCalls).toBe(transcriptToolCalls)
  expect(queueDraws).toBe(drawn)

  await screen.getByText('earlier').click()
  await screen.getByText('No connection').click()
  await expect.element(screen.getByText('user: Old, user: New', { exact: false })).toBeVisible()
  // The earlier page came with `baseSeq: 0`, so nothing is left to load.
  await expect.element(screen.getByRole('button')).toBeDisabled()
})
