/*
 * Mounts the composer in a browser page over a fake back end and returns what a test needs to
 * drive it. The rendered tree and `push` share one query client, so a pushed update reaches the
 * components through the cache. History, pushed updates and drafts live in memory, and both the
 * fake requests and the returned object read them. `Chat` runs the sending hook and puts its
 * newest result on the returned object, so a test acts on the state of the last render.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { Toaster } from 'sonner'
import { vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { SessionRecord } from '#common/session/record.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { HotkeysProvider } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider, type ConnectionState } from '#ui/foundation/client/backend-client.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { receiveSessionStreamFrame } from '#ui/session/transcript/stream/receive-frame.ts'
import { afterSessionStreamApplied } from '#ui/session/transcript/stream/history/live-stream.ts'
import { numbered } from '#ui/session/transcript/stream/testing/test-updates.ts'
import { fakeClient, type FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import { ChatComposer, type ChatComposerProps } from '../chat-composer.tsx'
import { ComposerArea } from '../composer-area.tsx'
import type { ChatSendingOptions, PromptRequest } from '../sending/chat-sender.ts'
import { useChatSending, type ChatSending } from '../sending/use-chat-sending.ts'
import { WaitingPrompts } from '../waiting-prompts.tsx'

type Agent = FakeRequests['agent']

/**
 * Options that aren't named here go to `ChatComposer` as props, so they have no effect when
 * `resting` is set.
 */
interface TestChatOptions extends Omit<ChatComposerProps, 'session' | 'sending'> {
  sessionId?: string
  taskId?: string
  log?: readonly SessionUpdate[]
  agent?: Agent
  app?: object
  /**
   * Spread last into the options of `useChatSending`, so it can replace any of them, even
   * `sendPrompt`. The returned mock then sees no calls.
   */
  view?: Partial<ChatSendingOptions>
  /** The session takes no prompts, and has no composer. */
  resting?: boolean
  connectionState?: ConnectionState
  /** What the back end has, by the session's id. */
  drafts?: Map<string, string>
}

export type TestChat = Awaited<ReturnType<typeof renderChat>>

/** For tests: the composer of a session whose back end answers as it is told. */
export async function renderChat({
  sessionId = crypto.randomUUID(),
  taskId,
  log = [],
  agent,
  app,
  view,
  resting = false,
  connectionState = 'connected',
  drafts = new Map(),
  ...composer
}: TestChatOptions = {}) {
  const { events, emit } = createEventHub()
  // One array serves the history request and `push`, so a history that is read after a push also
  // holds the pushed rows.
  const rows: SequencedUpdate[] = numbered(log)
  const queryClient = createPageQueryClient()
  // Both mocks succeed unless told otherwise. They are returned to the test, which can make them
  // fail or inspect the prompts they were given.
  const sendPrompt = vi.fn<(prompt: PromptRequest) => Promise<unknown>>().mockResolvedValue(undefined)
  const interruptAndSend = vi.fn<(prompt: PromptRequest) => Promise<unknown>>().mockResolvedValue(undefined)
  // In `agent` and `app` the caller's methods are spread after the defaults, so a test can replace
  // a single method and keep the others.
  const client = fakeClient({
    events,
    connection: { state: () => connectionState },
    agent: {
      // `push` sends its frames with this same epoch. After three rows `lastSeq` is 3 and the next
      // pushed row gets number 4, so history and stream form one sequence.
      getSessionHistory: async () => ({ epoch: 'log', lastSeq: rows.length, updates: rows }),
      getSessionCommands: async () => ({ commands: [] }),
      ...agent,
    },
    app: {
      getSettings: async () => [],
      getEditorDraft: async (_scope: string, id: string) => drafts.get(id) ?? null,
      searchFiles: async () => ({ matches: [], truncated: false, superseded: false }),
      // Stores the text only if `base` is still what is stored, and answers a conflict with the
      // current text. With 'ab' stored and a base of 'a', nothing changes and 'ab' comes back; a
      // base of 'ab' stores the text and gives null. Without a base the text is stored
      // unconditionally.
      setEditorDraft: async (_scope, id, _field, text, base) => {
        const current = drafts.get(id) ?? ''
        if (base !== undefined && base !== current) return current
        drafts.set(id, text ?? '')
        return null
      },
      ...app,
    },
  })
  const session = {
    id: sessionId,
    taskId,
    adapterName: 'Agent',
    state: 'idle',
    strategy: 'acp',
    worktreePath: '/work',
    repoId: 'r',
    worktreeId: 'w',
  }

  // Has to be in the cache before the first render, so that readers of the session list find this
  // session at once. Its usage is 30.5 percent of the context.
  queryClient.setQueryData(queryKeys.agentSessions(), [{ ...session, usage: { used: 61_000, size: 200_000 } }])

  const chat = {
    sending: undefined as ChatSending | undefined,
    sessionId,
    sendPrompt,
    interruptAndSend,
    client,
    drafts,
    emit,
    /** The back end tells of something new in the session. */
    push(...updates: SessionUpdate[]) {
      // The starting number is worked out once, before the loop makes `rows` longer. With two rows
      // present, two updates get the numbers 3 and 4.
      for (const row of numbered(updates, rows.length + 1)) {
        rows.push(row)
        receiveSessionStreamFrame(queryClient, { sessionId, epoch: 'log', ...row })
        afterSessionStreamApplied(queryClient, sessionId, false)
      }
    },
  }
  function Chat() {
    const sending = useChatSending({
      session: session as SessionRecord,
      accepting: true,
      toastContext: undefined,
      onInterrupt() {},
      canInterrupt: true,
      sendPrompt,
      interruptAndSend,
      describeFailure: (error, restored) => `${(error as Error).message} ${restored ? '(restored)' : '(kept)'}`,
      ...view,
    })
    // Replaced on every render, so a test should read `chat.sending` anew instead of keeping an
    // earlier value.
    chat.sending = sending
    return (
      <ComposerArea>
        {resting ? (
          <WaitingPrompts sessionId={sessionId} sending={sending} />
        ) : (
          <ChatComposer active {...composer} session={session as SessionRecord} sending={sending} />
        )}
      </ComposerArea>
    )
  }
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <HotkeysProvider>
          <TooltipProvider>
            <main style={{ display: 'grid', alignItems: 'end', minHeight: '100vh', padding: 24 }}>
              <Chat />
            </main>
            <Toaster position="top-right" />
          </TooltipProvider>
        </HotkeysProvider>
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  // Extends the same object that `Chat` writes to. A copy would keep the `sending` of the first
  // render.
  return Object.assign(chat, { screen })
}
