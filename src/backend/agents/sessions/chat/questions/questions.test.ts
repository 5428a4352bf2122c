/*
 * Drives whole sessions against a scripted agent and checks both ends of each question: what the
 * transcript shows and what the agent receives. Most tests send a prompt made of steps, wait with
 * `requestOf` until the question is open, answer or cancel it, and wait for the next settled
 * state. The adapter defined here adds two request methods of its own, so that plans and forms are
 * also tried in an agent's private format. The shared cases run once for each road, while the
 * tests at the end cover restarts, titles, ending sessions and the plan mode.
 */
import { resolve } from 'node:path'
import { describe, expect, test } from 'vitest'
import type { AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { createCodexAdapter } from '#backend/agents/adapters/codex/codex.ts'
import { createCopilotAdapter } from '#backend/agents/adapters/copilot/copilot.ts'
import type { PlanReviewRequest } from '#backend/agents/adapters/members/chat.ts'
import type { ElicitationSchema } from '#backend/agents/sessions/content/elicitation.ts'
import { recordOf } from '#common/json/read.ts'
import { readPlanReviewMark } from '#common/session/plan-review-mark.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { AcpAgentSession } from '../agent-session.ts'
import { openBackEnd, settled, transcriptOf, type Road } from '../testing/test-session.ts'

const planReviewMark = (update: SessionUpdate) =>
  update.type === 'session_update' ? readPlanReviewMark(update.update._meta) : undefined

/**
 * The first field is required and has a title; the second is optional and has none, so its
 * question is called by its key, `count`.
 */
const schema: ElicitationSchema = {
  type: 'object',
  properties: {
    colour: { type: 'string', title: 'Which colour?', enum: ['red', 'green'] },
    count: { type: 'integer' },
  },
  required: ['colour'],
}
const askColour = { do: 'question', message: 'Before I start', schema: schema as never } as const
const askPlan = {
  do: 'request',
  method: '_own/plan',
  params: { toolCallId: 'plan-1', title: 'The plan', markdown: '# Do it' },
} as const
/**
 * `{answer}` stands for what the agent got back for its last request, which lets the transcript
 * prove what reached it.
 */
const sayAnswer = { do: 'say', text: 'Got {answer}.' } as const

const adapter: Partial<AgentAdapter> = {
  acpExtensions: {
    notifications: {},
    requests: {
      '_own/plan': {
        kind: 'plan-review',
        unreadable: 'no plan',
        // A plan without markdown is unreadable and gives null. `wire` keeps only the kind of the
        // decision, so the feedback of a rejection doesn't appear in the agent's answer.
        read(params) {
          const plan = recordOf(params) as unknown as PlanReviewRequest
          return plan.markdown ? { ...plan, wire: ({ kind }) => ({ plan: kind }) } : null
        },
      },
      '_own/ask': {
        kind: 'elicitation',
        unreadable: 'no question',
        read: () => ({
          request: { message: 'Own question', requestedSchema: schema },
          // An answer without content has false as its second item; an accepted one reads like
          // ["accept",{"colour":"green"}].
          wire: (response) => [response.action, 'content' in response && response.content],
        }),
      },
    },
  },
}

/**
 * Waits for the state and then for exactly one open request, so the one returned can't be confused
 * with another.
 */
async function requestOf(session: AcpAgentSession) {
  await settled(session, 'waiting')
  await waitUntil(() => session.toRecord().pendingRequests?.length === 1, { what: 'the question' })
  return session.toRecord().pendingRequests![0]!
}

describe.each<Road>(['child', 'Orbiter'])('an agent in its %s', (road) => {
  test('has its forms filled in, and is told when an answer does not fit', async () => {
    const { start, log } = openBackEnd({ road, adapter })
    const session = await start()
    const ask = (...steps: Parameters<typeof promptOf>) => session.sendPrompt(promptOf(...steps, sayAnswer))
    // Both pick a valid colour; only the second has a count that is no integer.
    const answers = [
      { 'Which colour?': 'red', count: '3' },
      { 'Which colour?': 'red', count: 'three' },
    ]
    for (const given of answers) {
      ask(askColour)
      const { requestId } = await requestOf(session)
      // An unknown id is refused and leaves the open question as it was.
      expect(session.resolveElicitation('other', { kind: 'cancel' })).toBe(false)
      // True even for the answer that doesn't fit: the result tells that the question was still
      // open, not that the form was accepted.
      expect(session.resolveElicitation(requestId, { kind: 'answer', answers: given })).toBe(true)
      expect(session.resolveElicitation(requestId, { kind: 'decline' })).toBe(false)
      await settled(session, 'unread')
    }
    // The same form through the agent's own method, so the answer must come back in the shape that
    // `wire` gives it.
    ask({ do: 'request', method: '_own/ask' })
    const { requestId } = await requestOf(session)
    expect(session.resolveElicitation(requestId, { kind: 'answer', answers: { 'Which colour?': 'green' } })).toBe(true)
    await settled(session, 'unread')
    expect(transcriptOf(log()).filter((line) => line.startsWith('agent'))).toEqual([
      'agent: Got red, 3.',
      'agent: Got decline.',
      'agent: Got ["accept",{"colour":"green"}].',
    ])
    // Three pairs of request and resolution. The resolution keeps the answers as the user gave
    // them, with the count still the text '3', and the declined one is recorded without being
    // answered.
    expect(log().filter(({ type }) => type.startsWith('elicitation'))).toMatchObject([
      {
        message: 'Before I start',
        questions: [
          { question: 'Which colour?', options: [{ value: 'red' }, { value: 'green' }], multiSelect: false },
          { question: 'count', optional: true },
        ],
      },
      { outcome: 'answered', answers: answers[0] },
      { type: 'elicitation_request' },
      { outcome: 'declined' },
      { message: 'Own question' },
      { outcome: 'answered' },
    ])
  })

  test('has its plan reviewed once', async () => {
    const { start, log } = openBackEnd({ road, adapter })
    const session = await start()
    // Both plans use the tool call id `plan-1`, so the second round also shows that reviews are
    // told apart by request id.
    for (const decision of [{ kind: 'accept' }, { kind: 'reject', feedback: 'Shorter' }] as const) {
      session.sendPrompt(promptOf(askPlan, sayAnswer))
      const request = await requestOf(session)
      expect(request).toMatchObject({ kind: 'plan', sourceId: 'plan-1', summary: 'The plan' })
      expect(session.toRecord().planSourceId).toBe('plan-1')
      expect(session.resolvePlanReview(request.requestId, decision)).toBe(true)
      // The first decision removed the review, so a repeated one finds nothing and adds no second
      // update to the transcript.
      expect(session.resolvePlanReview(request.requestId, decision)).toBe(false)
      await settled(session, 'unread')
    }
    expect(transcriptOf(log()).filter((line) => !line.startsWith('user'))).toEqual([
      'tool_call in_progress',
      'tool_call_update completed',
      'agent: Got {"plan":"accept"}.',
      'ended: end_turn',
      'tool_call in_progress',
      'tool_call_update failed',
      'agent: Got {"plan":"reject"}.',
      'ended: end_turn',
    ])
    // Updates without a mark become empty lists and drop out.
    const marks = log().flatMap((update) => planReviewMark(update) ?? [])
    // A mark without an outcome opens a review, and the one after it closes it.
    expect(marks.map(({ outcome }) => outcome)).toEqual([undefined, 'accepted', undefined, 'rejected'])
    expect(marks[0]!.requestId).toBe(marks[1]!.requestId)
  })

  test('gets its questions back when its turn is cancelled', async () => {
    const { start, log, agent } = openBackEnd({ road, adapter })
    const session = await start()
    // One question of each kind. The agent hangs afterwards, so the turn can't end by itself and
    // only the cancellation can close the question.
    for (const step of [askPlan, askColour, { do: 'tool', call: { title: 'Look' }, permission: {} } as const]) {
      session.sendPrompt(promptOf(step, { do: 'hang' }))
      await requestOf(session)
      await session.cancel()
      await settled(session, 'idle')
      expect(session.toRecord()).not.toHaveProperty('pendingRequests')
    }
    // A plan carries its outcome inside the mark, the other two as a field of the update itself.
    const outcomes = log().flatMap((update) => {
      const outcome = planReviewMark(update)?.outcome ?? ('outcome' in update ? update.outcome : undefined)
      return outcome ?? []
    })
    // Permissions are recorded as abandoned whatever the trigger, while a form tells a cancelled
    // turn apart.
    expect(outcomes).toEqual(['cancelled', 'cancelled', 'abandoned'])
    // Takes the results out of the raw messages: each kind of question is cancelled in its own
    // format, so no request of the agent is left without a reply.
    expect(agent.log().flatMap(({ text }) => /"result":(\{.*\})\}$/.exec(text)?.[1] ?? [])).toEqual([
      '{"plan":"cancel"}',
      '{"action":"cancel"}',
      '{"outcome":{"outcome":"cancelled"}}',
    ])
  })

  test('gets back what a sub-agent still asks when its turn fails', async () => {
    const { start, log } = openBackEnd({ road })
    const session = await start()
    const params = { sessionId: 'child', toolCall: { toolCallId: 't', title: 'Look' }, options: [] }
    // Printed as a raw message, so the agent doesn't wait for the reply and goes on to fail while
    // the request is still open.
    const ask = { jsonrpc: '2.0', id: 'q', method: 'session/request_permission', params }
    session.sendPrompt(promptOf({ do: 'print', text: `${JSON.stringify(ask)}\n` }, { do: 'fail', message: 'No more' }))
    await settled(session, 'errored')
    // The request is closed before the error is shown.
    expect(transcriptOf(log()).slice(1)).toEqual(['permission_request', 'permission: abandoned', 'error: No more'])
    expect(session.hasPendingPermission()).toBe(false)
  })

  test('keeps its question open whatever else it says, even at the end of its turn', async () => {
    const { start, log, agent } = openBackEnd({ road, adapter })
    const session = await start()
    const options = [{ optionId: 'yes', name: 'Yes', kind: 'allow_once' }]
    // Names a session that was never announced; the question must reach the user all the same.
    const params = { sessionId: 'never heard of', toolCall: { toolCallId: 't', title: 'Look' }, options }
    const ask = { jsonrpc: '2.0', id: 'q', method: 'session/request_permission', params }
    // Reports progress on the very tool call that the permission is about, which must not count as
    // an answer.
    const report = (status: string) =>
      ({ do: 'update', update: { sessionUpdate: 'tool_call_update', toolCallId: 't', status } }) as const
    session.sendPrompt(
      promptOf({ do: 'print', text: `${JSON.stringify(ask)}\n` }, report('in_progress'), report('completed'), {
        do: 'say',
        text: 'Done.',
      }),
    )
    await waitUntil(() => transcriptOf(log()).at(-1) === 'ended: end_turn', { what: 'the end of the turn' })
    // Claims that all deferred work is done, at a time 1e9 milliseconds ahead, which is more than
    // eleven days. Even then the session must go on waiting for the user.
    await session.reconcileDeferredWork({ check: async () => 'done' }, Date.now() + 1e9)
    expect(session.state).toBe('waiting')
    const { requestId } = await requestOf(session)
    expect(session.resolvePermission(requestId, 'yes')).toBe(true)
    // The turn is already over, so it is the answer that lets the session leave the waiting state.
    await settled(session, 'unread')
    await waitUntil(
      () => agent.log().some(({ text }) => text.includes('"optionId":"yes"') && text.includes('"id":"q"')),
      {
        what: 'the answer at the agent',
      },
    )
  })
})

test('an agent that forgets what is always allowed offers it for the session', async () => {
  const { start } = openBackEnd({ adapter: { forgetsAlwaysAllowed: true } })
  const session = await start()
  session.sendPrompt(promptOf({ do: 'tool', call: { title: 'Look' }, permission: {} }))
  // Only the option that always allows is renamed; the other two keep the names that the agent
  // gave them.
  expect(await requestOf(session)).toMatchObject({
    options: [{ name: 'Allow' }, { name: 'Allow similar ones in this session' }, { name: 'Reject' }],
  })
})

test('questions outlive the back end that they were put to', async () => {
  const { start, log, agent } = openBackEnd({ road: 'Orbiter', adapter })
  let session = await start()
  // Swaps the back end while a question is open. The new one must show the same request id and
  // mark it as restored, and `session` is reassigned so that the later steps talk to the new one.
  const restart = async () => {
    const { requestId } = await requestOf(session)
    await session.detachOrbiter()
    session = await start({ orbiterReattach: true })
    const request = await requestOf(session)
    expect(request).toMatchObject({ requestId, restored: true })
    return request
  }
  session.sendPrompt(promptOf(askPlan, askColour, sayAnswer))
  const plan = await restart()
  // The decision is given to a back end that never announced this plan, and must still reach the
  // agent.
  expect(session.resolvePlanReview(plan.requestId, { kind: 'accept' })).toBe(true)
  // The agent asks for the colour only once it has the answer about the plan, so the form has to
  // arrive before the second restart.
  await waitUntil(() => session.toRecord().pendingRequests?.[0]?.kind === 'question', { what: 'the next question' })
  const question = await restart()
  expect(session.resolveElicitation(question.requestId, { kind: 'answer', answers: { 'Which colour?': 'red' } })).toBe(
    true,
  )
  await settled(session, 'unread')
  // Each question appears once although it was opened by two back ends: a restored one isn't
  // announced again.
  expect(transcriptOf(log()).slice(1)).toEqual([
    'tool_call in_progress',
    'tool_call_update completed',
    'elicitation_request',
    'elicitation_resolved',
    'agent: Got red.',
    'ended: end_turn',
  ])
  // One start for three back ends, so the agent ran on through both restarts.
  expect(agent.log().filter(({ kind }) => kind === 'start')).toHaveLength(1)
})

test('the approval of a plan is still known as one after a restart', async () => {
  const { start } = openBackEnd({ road: 'Orbiter' })
  const first = await start()
  // The kind marks the call as a plan, although it asks for an ordinary permission and not through
  // a plan method.
  const call = { title: 'Plan', kind: 'switch_mode', rawInput: { plan: 'Do it.' } } as const
  first.sendPrompt(promptOf({ do: 'tool', call, permission: {} }))
  const { requestId } = await requestOf(first)
  await first.detachOrbiter()
  const second = await start({ orbiterReattach: true })
  const { planSourceId } = second.toRecord()
  // The fallback makes the match fail if the new back end no longer knows of a plan.
  expect(await requestOf(second)).toMatchObject({ requestId, toolCallId: planSourceId ?? 'none' })
})

// The expected titles name what is touched: paths inside the folder are shown relative to it,
// others in full, and a command takes the place of the agent's own description.
test.each([
  {
    createAdapter: createCodexAdapter,
    call: { title: 'Edit files', kind: 'edit' },
    paths: ['src/cart.ts', '/etc/hosts'],
    title: 'Edit src/cart.ts, /etc/hosts',
  },
  {
    createAdapter: createCopilotAdapter,
    call: { title: 'Edit file', kind: 'edit' },
    paths: ['src/cart.ts'],
    title: 'Edit file: src/cart.ts',
  },
  {
    createAdapter: createCopilotAdapter,
    call: { title: 'Run the tests', kind: 'execute', rawInput: { command: 'rm cart', commands: ['rm cart'] } },
    paths: [],
    title: 'rm cart',
  },
] as const)('whoever decides on "$call.title" from afar reads what it is: $title', async (asked) => {
  // The empty host is enough because only the title function is taken from the adapter.
  const { toolCallTitle } = asked.createAdapter({} as AdapterHost)
  const { start, folder } = openBackEnd({ adapter: { toolCallTitle } })
  const session = await start()
  const locations = asked.paths.map((path) => ({ path: resolve(folder, path) }))
  session.sendPrompt(promptOf({ do: 'tool', call: { ...asked.call, locations }, permission: {} }))
  expect(await requestOf(session)).toMatchObject({ title: asked.title })
})

test('a session that ends takes its questions back, and declines those that nobody can show', async () => {
  const { start, log } = openBackEnd({ adapter })
  const session = await start()
  const openPage = { mode: 'url', message: 'Look there', url: 'https://example.com', elicitationId: 'e' }
  // The page to open has no form and is declined without the user, so the agent gets as far as the
  // colour question, which is still open when the session ends.
  session.sendPrompt(promptOf({ do: 'request', method: 'elicitation/create', params: openPage }, sayAnswer, askColour))
  await requestOf(session)
  await session.terminate({ immediate: true })
  // Ending the session isn't cancelling a turn, hence abandoned and not cancelled.
  expect(log().find(({ type }) => type === 'elicitation_resolved')).toMatchObject({ outcome: 'abandoned' })
  expect(transcriptOf(log()).slice(1, 3)).toEqual(['status: elicitation_declined', 'agent: Got {"action":"decline"}.'])
})

test('the answer of a turn in the plan mode is a plan', async () => {
  const planReview = { source: 'plan-mode-turn', planModeId: 'plan' }
  const { start, log } = openBackEnd({ adapter: { planReview } })
  const session = await start()
  const steps = promptOf(
    { do: 'say', text: 'Let me look. ' },
    { do: 'tool', call: { title: 'Look' } },
    { do: 'say', text: 'Do it.' },
  )
  const changeMode = { do: 'update', update: { sessionUpdate: 'current_mode_update', currentModeId: 'plan' } } as const
  // The first turn switches to the plan mode only after it began, so its text is no plan. The
  // second begins and ends in that mode.
  for (const prompt of [promptOf({ do: 'say', text: 'No plan.' }, changeMode), steps]) {
    session.sendPrompt(prompt)
    await settled(session, 'unread')
    // Leaves the unread state, so that the next wait for it is met by the next turn.
    session.markRead()
  }
  const plans = log().flatMap((entry) =>
    entry.type === 'session_update' && 'kind' in entry.update && entry.update.kind === 'switch_mode'
      ? [entry.update]
      : [],
  )
  // Exactly one plan, holding only the text after the last tool call: 'Let me look. ' came before
  // it and is left out.
  expect(plans).toMatchObject([{ title: 'Plan', status: 'completed', rawInput: { plan: 'Do it.' } }])
  expect(session.toRecord().planSourceId).toMatch(/^orvane-plan-turn:/)
})
