/*
 * Runs the reader on a stream fed by a fake back end, with a fake speech engine that records each
 * text it is given. Two finished turns arrive as a first and an earlier page, then two live
 * replies follow, the second during a dictation. The order matters: what the reader sees first
 * counts as known, so the first page has to be in before anything is added.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { loadEarlierSessionHistory } from '../transcript/stream/history/earlier-pages.ts'
import { receiveSessionStreamFrame } from '../transcript/stream/receive-frame.ts'
import { end, numbered, prompt, say } from '../transcript/stream/testing/test-updates.ts'
import { useSessionStream } from '../transcript/stream/use-session-transcript.ts'
import { createDictationRegistration } from '#ui/voice/dictation/registration.ts'
import { ContinuousReader } from './continuous-reader.tsx'

test('new replies are read, but neither earlier history nor into an open microphone', async () => {
  const said: string[] = []
  class Utterance extends EventTarget {
    readonly text: string
    constructor(text: string) {
      super()
      this.text = text
    }
  }
  const speechSynthesis = {
    getVoices: () => [{ voiceURI: 'ada', name: 'Ada', lang: 'en', localService: true, default: true }],
    speak(utterance: Utterance) {
      said.push(utterance.text)
      // The end is reported in a microtask, after `speak` has returned, so that the reading can
      // move on.
      queueMicrotask(() => utterance.dispatchEvent(new Event('end')))
    },
    cancel() {},
  }
  for (const [name, value] of Object.entries({ SpeechSynthesisUtterance: Utterance, speechSynthesis }))
    Object.defineProperty(window, name, { value, configurable: true })

  // The six updates make two turns of three: the first page holds the second turn, above `baseSeq`
  // 3, and the earlier page the first.
  const log = numbered([prompt('One'), say('Long ago.'), end(), prompt('Two'), say('Before.'), end()])
  const page = { epoch: 'log', lastSeq: 6 }
  const agent = {
    getSessionHistory: async () => ({ ...page, updates: log.slice(3), baseSeq: 3, turnsBefore: 1 }),
    getSessionHistoryEarlier: async () => ({ ...page, updates: log.slice(0, 3), baseSeq: 0 }),
  }
  const queryClient = createPageQueryClient()
  const client = fakeClient({ agent, app: { getSettings: async () => [] } })
  const reply = (words: string, seq: number) => {
    for (const entry of numbered([prompt('Next'), say(words), end()], seq))
      receiveSessionStreamFrame(queryClient, { sessionId: 's', epoch: 'log', ...entry })
  }
  // Shows the message count, so the test can wait for a change in the stream even when nothing is
  // spoken.
  const Length = () => useSessionStream('s', ({ messages }) => messages.length).data
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <ContinuousReader sessionId="s" />
        <Length />
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  await expect.element(screen.getByText('2')).toBeVisible()

  expect(await loadEarlierSessionHistory({ queryClient, agent: client.agent, sessionId: 's' })).toBe('complete')
  await expect.element(screen.getByText('4')).toBeVisible()
  reply('The first.', 7)
  await expect.poll(() => said).toEqual(['The first.'])

  const dictation = createDictationRegistration({ phase: 'recording', target: null, stop() {}, isOnScreen: () => true })
  reply('The second.', 10)
  // Four messages of history and two for each live turn make eight. Waiting for them proves that
  // the second reply has arrived, so the silence checked next isn't just a matter of time.
  await expect.element(screen.getByText('8')).toBeVisible()
  expect(said).toEqual(['The first.'])
  dictation.release()
  // Rows that come during a dictation aren't marked as known, so the effect that runs after the
  // release still finds this reply new.
  await expect.poll(() => said).toEqual(['The first.', 'The second.'])
})
