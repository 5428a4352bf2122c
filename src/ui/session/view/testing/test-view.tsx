/*
 * Renders one session's view in a browser test, against a fake client and a real query cache. The
 * session list in that cache is the shared state: `put` writes it, the inner `View` reads its
 * first record, and the returned `change` writes it again so that the view redraws. Callers
 * replace single client answers through the options and get the client, the cache and `emit` back
 * to drive the test further.
 */
import { QueryClientProvider, skipToken, useQuery } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { toast as store } from 'sonner'
import { vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { HotkeysProvider } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { BackendClientProvider, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { ToastHost } from '#ui/shell/toasts/toast-host.tsx'
import { numbered } from '#ui/session/transcript/stream/testing/test-updates.ts'
import { fakeClient, type FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'

/**
 * `more` is spread last, so its fields win over the defaults. The id is new on each call, which
 * keeps several sessions in one test apart.
 */
export const sessionOf = (more: Partial<SessionRecord> = {}): SessionRecord => ({
  id: crypto.randomUUID(),
  adapterId: 'custom:one',
  adapterName: 'Agent One',
  strategy: 'acp',
  accountId: null,
  repoId: '',
  worktreeId: '',
  worktreePath: '/home/robin/projects/shop',
  label: 'Fix the cart',
  state: 'idle',
  createdAt: '2026-03-01T10:00:00.000Z',
  lastActiveAt: '2026-03-01T10:00:00.000Z',
  archived: false,
  resumeSourceSelectionAvailable: false,
  otherResumeCopyAvailable: false,
  ...more,
})

/** For views of a session that stand alone. */
export const noSurroundings = {
  onAuthRequired: undefined,
  onAuthRecoveryRequired: undefined,
  onAdopted: undefined,
  taskScope: undefined,
}

interface ViewOptions {
  session: SessionRecord
  /** Other sessions that the page knows. */
  others?: readonly SessionRecord[]
  log?: readonly SessionUpdate[]
  agent?: FakeRequests['agent']
  app?: FakeRequests['app']
  git?: FakeRequests['git']
  provider?: FakeRequests['provider']
  draw: (session: SessionRecord) => ReactNode
}

/** For tests: a view of one session, whose back end answers as it is told. */
export async function renderView({
  session,
  others = [],
  log = [],
  agent,
  app,
  git = {},
  provider = {},
  draw,
}: ViewOptions) {
  // The toast store belongs to the module and outlives a render, so toasts from an earlier test
  // would otherwise show up here.
  store.dismiss()
  const queryClient = createPageQueryClient()
  const rows = numbered(log)
  const { events, emit } = createEventHub()
  const client = fakeClient({
    events,
    connection: { state: () => 'connected' },
    agent: {
      // `lastSeq` follows the log's length: three updates give 3, an empty log gives 0.
      getSessionHistory: async () => ({ epoch: 'log', lastSeq: rows.length, updates: rows }),
      getSessionCommands: async () => ({ commands: [] }),
      getTerminalSubmissionRecovery: async () => [],
      listPendingApprovals: async () => [],
      listAdapters: async () => [],
      markSessionRead: vi.fn<BackendClient['agent']['markSessionRead']>().mockResolvedValue(undefined),
      // Answers from the cache itself, so a refetch returns what `put` wrote last instead of
      // undoing it.
      listSessions: async () => queryClient.getQueryData<SessionRecord[]>(queryKeys.agentSessions()) ?? [],
      ...agent,
    },
    app: { getSettings: async () => [], getEditorDraft: async () => null, setEditorDraft: async () => null, ...app },
    git,
    provider,
  })
  // The shown session has to come first, because `View` takes the record at index 0.
  const put = (record: SessionRecord) => queryClient.setQueryData(queryKeys.agentSessions(), [record, ...others])
  put(session)

  function View() {
    // `skipToken` keeps this query from fetching; it only follows the cache. The `data!` below
    // therefore relies on `put(session)` having run before the render.
    const { data } = useQuery<SessionRecord[]>({ queryKey: queryKeys.agentSessions(), queryFn: skipToken })
    return draw(data![0]!)
  }
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <HotkeysProvider>
          <TooltipProvider>
            <div style={{ height: '100vh' }}>
              <View />
            </div>
            <ToastHost />
          </TooltipProvider>
        </HotkeysProvider>
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  // `change` merges into the session that was passed in, not into the last change. After `change({
  // label: 'A' })`, a call with only `state` brings the first label back.
  return { screen, client, queryClient, emit, change: (more: Partial<SessionRecord>) => put({ ...session, ...more }) }
}
