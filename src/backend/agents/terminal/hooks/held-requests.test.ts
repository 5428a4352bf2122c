/*
 * Runs a posted permission event through the native parser and converter, lets heldResponseKind
 * classify it, and compares what heldResponseOf makes of an answer with the exact hook output.
 * Rows that expect undefined pair a request with an answer that doesn't fit it.
 */
import { expect, test } from 'vitest'
import { convertHookEvent } from '#backend/agents/adapters/hooks/convert-hook-event.ts'
import { parseNativeHookEvent } from '#backend/agents/adapters/hooks/native-hook-event.ts'
import { heldResponseKind, heldResponseOf } from './held-requests.ts'
import type { HeldAnswer } from './terminal-hooks.ts'

/**
 * Maps the option `edits` to the mode `acceptEdits` and nothing else, so the plan answer `bypass`
 * finds no mode and must not turn into an approval.
 */
const responses = { planProposal: { approveModes: [{ optionId: 'edits', modeId: 'acceptEdits' }] } }
const input = { questions: [{ question: 'Which?', options: [{ label: 'A' }] }] }
const setMode = { type: 'setMode', mode: 'acceptEdits', destination: 'session' }

// The third column is just the `decision` part; the test body wraps it in the hook's envelope.
test.each<[string, HeldAnswer, object | undefined]>([
  ['Bash', { kind: 'permission', allow: false, message: 'No' }, { behavior: 'deny', message: 'No' }],
  ['Bash', { kind: 'plan', optionId: 'edits' }, undefined],
  [
    'ExitPlanMode',
    { kind: 'plan', optionId: 'edits' },
    { behavior: 'allow', updatedInput: input, updatedPermissions: [setMode] },
  ],
  ['ExitPlanMode', { kind: 'plan', optionId: 'bypass' }, undefined],
  ['ExitPlanMode', { kind: 'plan', message: 'Shorter' }, { behavior: 'deny', message: 'Shorter' }],
  [
    'AskUserQuestion',
    { kind: 'question', answers: { 'Which?': 'A' } },
    { behavior: 'allow', updatedInput: { ...input, answers: { 'Which?': 'A' } } },
  ],
  ['AskUserQuestion', { kind: 'permission', allow: true }, undefined],
])('a request of %s answered with %j', (toolName, answer, decision) => {
  const posted = { event: 'PermissionRequest', sessionId: 'c', toolName, hookInput: { tool_input: input } }
  const held = heldResponseKind(responses, convertHookEvent(parseNativeHookEvent(posted)!)!)!
  // For an undefined decision, `&&` makes the whole expected value undefined, so a misfit must
  // yield no output at all, not an empty envelope.
  expect(heldResponseOf(held, answer)).toEqual(
    decision && { hookSpecificOutput: { hookEventName: 'PermissionRequest', decision } },
  )
})
