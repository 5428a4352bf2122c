/*
 * Renders a transcript in a real browser page for tests and generates rows to fill it.
 * `openTranscript` mounts `Page`, which builds the rows and wraps the list in the providers it
 * needs, with a fake backend client. `ControlsReader` hands the scroll controls out of the React
 * tree, so that a test can scroll and measure from outside. Later changes go through `show`, which
 * renders the same page again with merged props.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { BackendClientProvider, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { OutsideAppsContext, type OutsideApps } from '#ui/foundation/outside-apps.ts'
import '#ui/shell/theme/base.css'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { emptyTranscript, type TranscriptViewModel } from '#ui/session/transcript/stream/stream-state.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { useScrollControls, type ScrollControls } from '../scroll-controls.ts'
import { useTranscriptRows } from '../transcript-rows.ts'
import { Transcript, TranscriptView, type TranscriptProps } from '../transcript.tsx'

/** For tests: a transcript in a page of its own, 600 pixels high. */

export const viewOf = (
  messages: readonly TranscriptEntry[],
  view: Partial<TranscriptViewModel> = {},
): TranscriptViewModel => ({ ...emptyTranscript, messages, ...view })

interface PageProps extends Partial<Omit<TranscriptProps, 'transcript' | 'rows'>> {
  transcript: TranscriptViewModel
  height?: number
  width?: number
  outsideApps?: OutsideApps
}

/**
 * One object for the whole module: calls recorded by these mocks add up across tests unless a test
 * clears them. `readFile` has no implementation, so it returns undefined until a test gives it
 * one.
 */
export const testClient = {
  app: {
    getSettings: vi.fn<BackendClient['app']['getSettings']>(async () => []),
    setSetting: vi.fn<BackendClient['app']['setSetting']>(async () => {}),
    readFile: vi.fn<BackendClient['app']['readFile']>(),
  },
}

function Page({
  transcript,
  height = 600,
  width = 900,
  outsideApps,
  onControls,
  ...props
}: PageProps & { onControls: (controls: ScrollControls) => void }) {
  const rows = useTranscriptRows(transcript)
  // Kept in state so that `show` doesn't discard the query cache. Without retries, a failing query
  // reports its error right away.
  const [queryClient] = useState(() => new QueryClient({ defaultOptions: { queries: { retry: false } } }))
  return (
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={fakeClient(testClient)}>
        <OutsideAppsContext value={outsideApps ?? null}>
          <TranscriptView>
            <ControlsReader onControls={onControls} />
            <div style={{ height, width }}>
              <Transcript sessionId="session" turnActive={false} {...props} transcript={transcript} rows={rows} />
            </div>
          </TranscriptView>
        </OutsideAppsContext>
      </BackendClientProvider>
    </QueryClientProvider>
  )
}

/**
 * Has to be inside `TranscriptView`, because `useScrollControls` throws without its context.
 */
function ControlsReader({ onControls }: { onControls: (controls: ScrollControls) => void }) {
  const controls = useScrollControls()
  useEffect(() => onControls(controls), [controls, onControls])
  return null
}

export async function openTranscript(initial: PageProps) {
  let controls: ScrollControls | undefined
  // What one test has read is no place to come back to for the next one.
  let props: PageProps = { anchorKey: crypto.randomUUID(), ...initial }
  const onControls = (next: ScrollControls) => void (controls = next)
  const screen = await render(<Page {...props} onControls={onControls} />)
  const node = () => {
    const element = controls?.getScrollNode()
    if (!element) throw new Error('The list is not there')
    return element
  }
  await vi.waitFor(() => controls!.isAtEnd())
  return {
    screen,
    controls: controls!,
    node,
    // Zero at the very end: a content height of 2000 in a 600 pixel view, scrolled to 1400, gives
    // 2000 - 600 - 1400 = 0.
    distanceToEnd: () => node().scrollHeight - node().clientHeight - node().scrollTop,
    // Measured from the top of the browser's viewport, not of the list. Undefined while the row
    // isn't on the page.
    topOf: (rowId: string) => document.querySelector(`[data-conversation-row="${rowId}"]`)?.getBoundingClientRect().top,
    async show(change: Partial<PageProps>) {
      // Changes add up: a new height stays when a later call changes only the width, and
      // `anchorKey` remains the same.
      props = { ...props, ...change }
      await screen.rerender(<Page {...props} onControls={onControls} />)
    },
  }
}

export async function frames(count: number, onFrame = () => {}): Promise<void> {
  for (let frame = 0; frame < count; frame++) {
    // Frames are awaited one after another, so `onFrame` can take a measurement in each of them.
    await new Promise((resolve) => requestAnimationFrame(resolve))
    onFrame()
  }
}

const sentence = 'and then some more words that wrap at the end of the line '

/** Rows of every height that conversations have, the same each time. */
export function numberedRows(start: number, end: number): TranscriptEntry[] {
  // `end` is exclusive, and `start` may be negative for rows above the first: -2 to 1 gives -2, -1
  // and 0.
  return Array.from({ length: end - start }, (_, offset) => {
    const index = start + offset
    const head = { id: `row-${index}`, sessionId: 'session' }
    // Repeats the sentence 1 to 30 times: index 3 gives 39 % 30 = 9, so 10 times. Without
    // `Math.abs`, index -3 would ask for -8 repeats, which throws.
    const text = `${index}: ${sentence.repeat(1 + ((Math.abs(index) * 13) % 30))}`
    return Math.abs(index) % 7 === 0
      ? { ...head, type: 'user', content: text.slice(0, 200) }
      : { ...head, type: 'assistant', content: [{ type: 'text', text }] }
  })
}
