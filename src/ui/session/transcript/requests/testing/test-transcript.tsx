/*
 * Renders a whole conversation for tests through the real `Transcript` view, on top of a fake
 * backend client. `TestPage` supplies the client and a seeded query cache and can wrap other
 * components too; `TestTranscript` derives a stream, a view model and rows from the same entries
 * and puts them into that page. The exported `sessionId` and `folder` match the seeded session, so
 * entries made by `callOf` and `requestOf` belong to it.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { useState, type ReactNode } from 'react'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { BackendClientProvider, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { buildTranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import { Transcript, TranscriptView } from '#ui/session/transcript/rows/transcript.tsx'
import type { PermissionRequestEntry, ToolCallEntry, TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import {
  createEmptySessionStream,
  type SessionStreamState,
  type TranscriptViewModel,
  emptyTranscript,
} from '#ui/session/transcript/stream/stream-state.ts'
import { fakeClient, type FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'

export const sessionId = 'session-1'
export const folder = '/home/robin/projects/shop'

/**
 * `call` is spread last, so a test can override any default, such as the completed status.
 */
export function callOf(call: Partial<ToolCallEntry> & { toolCallId: string }): ToolCallEntry {
  return { type: 'tool_call', id: `tool-${call.toolCallId}`, sessionId, title: 'Look', status: 'completed', ...call }
}

const options: PermissionRequestEntry['options'] = [
  { optionId: 'yes', name: 'Yes', kind: 'allow_once' },
  { optionId: 'always', name: 'Always allow', kind: 'allow_always' },
  { optionId: 'no', name: 'No', kind: 'reject_once' },
]

export function requestOf(
  toolCall: PermissionRequestEntry['toolCall'],
  more: Partial<PermissionRequestEntry> = {},
): PermissionRequestEntry {
  // Entry id and request id are the same unless `more` changes one: the call `x` gives
  // `permission-x` for both.
  const id = `permission-${toolCall.toolCallId}`
  return { type: 'permission_request', id, sessionId, requestId: id, toolCall, options, resolved: false, ...more }
}

interface TestPageProps {
  agent?: FakeRequests['agent'] | undefined
  events?: BackendClient['events']
  /** What the page knows of the session. */
  stream?: SessionStreamState
  children: ReactNode
}

/**
 * The default event hub can't be reached from outside, so a test that emits events has to pass its
 * own.
 */
export function TestPage({ agent = {}, events = createEventHub().events, stream, children }: TestPageProps) {
  // The state initializer runs once per mount, so cached data survives a new render with other
  // props.
  const [queryClient] = useState(() => {
    const client = createPageQueryClient()
    client.setQueryData(queryKeys.agentSessions(), [{ id: sessionId, worktreePath: folder }])
    client.setQueryData(queryKeys.settings(), [])
    return client
  })
  // Written on each render, so that a changed `stream` reaches the cache. Without a stream this
  // does nothing, because the query client ignores undefined data.
  queryClient.setQueryData(queryKeys.sessionStream(sessionId), stream)
  return (
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={fakeClient({ agent, events, app: {} })}>{children}</BackendClientProvider>
    </QueryClientProvider>
  )
}

interface TestTranscriptProps {
  entries: readonly TranscriptEntry[]
  agent?: FakeRequests['agent']
  stream?: Partial<SessionStreamState>
  onDiscuss?: (question: string, words: string) => void
}

/** A conversation as its view shows it. */
export function TestTranscript({ entries, agent, stream: more, onDiscuss }: TestTranscriptProps) {
  const planToolCallIds = new Set(
    entries.flatMap((entry) => (entry.type === 'tool_call' && entry.kind === 'switch_mode' ? entry.toolCallId : [])),
  )
  // `more` is spread last and wins over the derived fields. Messages are best changed through
  // `entries`, since the view model and the rows are built from those and not from the stream.
  const stream = { ...createEmptySessionStream(), messages: entries, planToolCallIds, ...more }
  // The three fields read from `stream` include what `more` replaced, so a preview passed by a
  // test shows in both the cache and the view.
  const transcript: TranscriptViewModel = {
    ...emptyTranscript,
    messages: entries,
    deferredToolCalls: stream.deferredToolCalls,
    codexSubagentThreads: stream.codexSubagentThreads,
    streamingPreview: stream.streamingPreview,
  }
  return (
    <TestPage agent={agent} stream={stream}>
      <TranscriptView>
        <div style={{ height: 860 }}>
          <Transcript
            sessionId={sessionId}
            transcript={transcript}
            rows={buildTranscriptRows(entries, [])}
            turnActive
            {...(onDiscuss && { onDiscuss })}
          />
        </div>
      </TranscriptView>
    </TestPage>
  )
}
