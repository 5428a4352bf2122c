/*
 * Renders transcript entries for tests inside the providers that their rows need, without the
 * surrounding list. `callOf` and `requestOf` make entries from a few fields, and `TestTranscript`
 * turns them into rows and seeds the query cache before it renders. The exported `sessionId` ties
 * these together: entries, cached session, stream and scope have to use the same one, or a row
 * looks up a session that isn't there.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { BackendClientProvider, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { EntryRow, RowComponentsContext, type RowComponents } from '../rows/entry-row.tsx'
import { createOpenStates } from '../rows/open-states.ts'
import { rowComponents } from '../rows/row-components.ts'
import { buildTranscriptRows } from '../rows/transcript-rows.ts'
import { TranscriptScopeContext, type TranscriptScope } from '../rows/transcript-scope.ts'
import type { PermissionRequestEntry, ToolCallEntry, TranscriptEntry } from '../stream/entries.ts'
import { createEmptySessionStream } from '../stream/stream-state.ts'
import { PermissionRequestRow } from './permissions/permission-request-row.tsx'
import { QuestionRow } from './questions/question-row.tsx'
import { ToolCallEntryRow } from './tools/tool-call-entry-row.tsx'
import { ToolClusterRow } from './tools/tool-cluster-row.tsx'

export const sessionId = 'session-1'
export const folder = '/home/robin/projects/shop'

/**
 * The spread comes first, so the four kinds below replace whatever the shared map has for them.
 */
const components: RowComponents = {
  ...rowComponents,
  tool_call: ToolCallEntryRow,
  tool_cluster: ToolClusterRow,
  permission_request: PermissionRequestRow,
  elicitation_request: QuestionRow,
}

/**
 * `call` is spread last and can replace any default, even the id, which for the call `x` is
 * `tool-x`.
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
  // One string serves as entry id and request id, so an answer can be traced to its row: the call
  // `x` gives `permission-x`.
  const id = `permission-${toolCall.toolCallId}`
  return { type: 'permission_request', id, sessionId, requestId: id, toolCall, options, resolved: false, ...more }
}

interface TestTranscriptProps {
  entries: readonly TranscriptEntry[]
  agent?: Partial<BackendClient['agent']>
  openIds?: readonly string[]
  children?: ReactNode
}

const openStatesOf = (ids: readonly string[]) => {
  const openStates = createOpenStates()
  for (const id of ids) openStates.set(id, true)
  return openStates
}

/** Rows of a conversation as the transcript shows them, without its list. */
export function TestTranscript({ entries, agent = {}, openIds = [], children }: TestTranscriptProps) {
  const rows = buildTranscriptRows(entries, [])
  const queryClient = createPageQueryClient()
  // `useSessionFacts` reads sessions with fetching switched off, so the record has to be in the
  // cache beforehand. It has just an id and a folder.
  queryClient.setQueryData(queryKeys.agentSessions(), [{ id: sessionId, worktreePath: folder }])
  queryClient.setQueryData(queryKeys.settings(), [])
  // Calls that switch the mode are collected from the entries, so a test needn't list them a
  // second time; an empty array drops the others.
  const planToolCallIds = new Set(
    entries.flatMap((entry) => (entry.type === 'tool_call' && entry.kind === 'switch_mode' ? entry.toolCallId : [])),
  )
  queryClient.setQueryData(queryKeys.sessionStream(sessionId), { ...createEmptySessionStream(), planToolCallIds })
  // The cast silences the compiler about fields that this scope lacks. A row that starts to read
  // another field gets undefined here, not a type error.
  const scope: TranscriptScope = {
    ...({ sessionId, turnActive: true, markers: {}, turnReplyIds: new Set<string>() } as unknown as TranscriptScope),
    subagentChildren: rows.subagentChildren,
    permissions: rows.permissions,
    openStates: openStatesOf(openIds),
  }
  return (
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={{ agent } as BackendClient}>
        <RowComponentsContext value={components}>
          <TranscriptScopeContext value={scope}>
            {rows.entries.map((entry) => (
              <EntryRow key={entry.id} entry={entry} />
            ))}
            {children}
          </TranscriptScopeContext>
        </RowComponentsContext>
      </BackendClientProvider>
    </QueryClientProvider>
  )
}
