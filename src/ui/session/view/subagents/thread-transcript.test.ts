/*
 * Runs a nested set of tool calls through `openRequestsOf`, `threadTranscript` and
 * `buildTranscriptRows`, as the pane does, and checks which steps and requests come out. Building
 * real rows shows that the thread is fit to be drawn, not just that it holds the right entries.
 */
import { expect, test } from 'vitest'
import { buildTranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import type { PermissionRequestEntry, ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { emptyTranscript } from '#ui/session/transcript/stream/stream-state.ts'
import { openRequestsOf, threadTranscript } from './thread-transcript.ts'

const sessionId = 's'

const call = (toolCallId: string, more: Partial<ToolCallEntry>): ToolCallEntry => ({
  type: 'tool_call',
  id: `tool-${toolCallId}`,
  sessionId,
  toolCallId,
  title: toolCallId,
  status: 'in_progress',
  ...more,
})

const requestFor = (toolCallId: string): PermissionRequestEntry => ({
  type: 'permission_request',
  id: `row-${toolCallId}`,
  sessionId,
  requestId: `ask-${toolCallId}`,
  toolCall: { toolCallId },
  options: [{ optionId: 'yes', name: 'Yes', kind: 'allow_once' }],
  resolved: false,
})

test('the pane of a subagent asks what its own calls and those of its subagents wait for', () => {
  // The tree is outer > edit and outer > inner > deep, with 'elsewhere' outside of it.
  const edit = call('edit', { parentToolCallId: 'outer' })
  const inner = call('inner', { parentToolCallId: 'outer', isSubagent: true })
  const deep = call('deep', { parentToolCallId: 'inner' })
  const calls = [call('outer', { isSubagent: true }), edit, inner, deep, call('elsewhere', {})]
  // The request for 'elsewhere' is the one that must not reach the pane.
  const messages = [...calls, requestFor('edit'), requestFor('deep'), requestFor('elsewhere')]

  const requests = openRequestsOf({ ...emptyTranscript, messages, transcriptToolCalls: calls }, 'outer')
  // Only the direct steps are passed as items; 'deep' has to be found through `messages`.
  const thread = threadTranscript([edit, inner], messages, requests)
  const { entries, permissions, subagentChildren } = buildTranscriptRows(thread.messages, [])

  // 'deep' gets no row of its own: it stays below 'inner', and its request is listed under 'inner'
  // too.
  expect(entries.map(({ id }) => id)).toEqual([edit.id, inner.id])
  expect(permissions.pendingByToolCallId.get('edit')?.requestId).toBe('ask-edit')
  expect(permissions.subagentPermissionsByParent.get('inner')?.map(({ requestId }) => requestId)).toEqual(['ask-deep'])
  expect(subagentChildren.get('inner')).toEqual([deep])
})
