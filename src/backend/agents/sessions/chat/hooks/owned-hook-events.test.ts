/*
 * Checks how hook events are matched to chat sessions. `claimsHookEvent` decides whether an event
 * belongs to an agent that already runs as a chat, by conversation id, origin or folder.
 * `routeSubagentHook` decides whether a session follows a program that its agent started. The
 * sessions are real ones from the test back end, and the neighbours are small stubs whose answers
 * depend on fixed ids.
 */
import { expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AcpAgentSession } from '../agent-session.ts'
import { openBackEnd } from '../testing/test-session.ts'
import { createOwnedHookEvents, type HookEvent, type OwnedHookNeighbours } from './owned-hook-events.ts'

/**
 * Having `parseNativeHookPayload` is what sets this adapter apart: its events need a receipt, and
 * neither folder nor conversation id is enough.
 */
const native: AgentAdapter = {
  id: 'native',
  name: 'Native',
  command: 'native',
  args: [],
  hooks: { parseNativeHookPayload: () => undefined },
}

function ownEvents(sessions: AcpAgentSession[], more: Partial<OwnedHookNeighbours> = {}) {
  return createOwnedHookEvents({
    getAdapterMap: () => new Map([[native.id, native]]),
    listChatSessions: () => sessions,
    getLiveChatSession: (id) => sessions.find((session) => session.id === id),
    drives: (id) => id === 'terminal',
    hasPlatformSession: (_adapterId, conversationId) => conversationId === 'in a terminal',
    // The stub reads the event's prompt as a session id, so a test gives a receipt by putting the
    // id there.
    liveReceiptRun: ({ prompt }) => (prompt ? { sessionId: prompt } : undefined),
    stampTrusted: ({ type }) => type === 'stamped',
    subagentRuns: { started: () => {} },
    ...more,
  })
}

test('an agent that runs as a chat is no conversation from outside', async () => {
  const { start, create, folder } = openBackEnd()
  const session = await start()
  const event = (more: Partial<HookEvent> = {}): HookEvent => ({
    type: 'activity',
    sessionId: 'new',
    cwd: folder,
    ...more,
  })
  const claims = (given: HookEvent, ...parents: [{ childOf?: string }?]) =>
    ownEvents([session]).claimsHookEvent(given, 'scripted', ...parents)
  // A known conversation id is enough even for a child of another run, but only under the
  // session's own adapter.
  expect(claims(event({ sessionId: session.acpSessionId! }), { childOf: 'x' })).toBe('claimed')
  expect(ownEvents([session]).claimsHookEvent(event({ sessionId: session.acpSessionId! }), 'other')).toBeUndefined()
  expect(claims(event({ origin: { originId: 'terminal' } }))).toBe('claimed')
  expect(claims(event({ origin: { originId: 'unknown' } }))).toBeUndefined()
  expect(claims(event())).toBeUndefined()

  // While an agent starts, its folder is all that it is known by.
  session.acpSessionId = undefined
  // The event names an unknown conversation, so only the folder speaks for the session. Each case
  // below removes that ground: another folder, a known parent, a trusted stamp, a conversation in
  // a terminal, or a session that hasn't started.
  expect(claims(event())).toBe('claimed')
  expect(claims(event({ cwd: '/elsewhere' }))).toBeUndefined()
  expect(claims(event(), { childOf: 'x' })).toBeUndefined()
  expect(claims(event({ type: 'stamped' }))).toBeUndefined()
  expect(claims(event({ sessionId: 'in a terminal' }))).toBeUndefined()
  expect(ownEvents([create()]).claimsHookEvent(event(), 'scripted')).toBeUndefined()

  // Programs with hooks of their own prove which run an event belongs to.
  const ofNative = Object.assign(create(), { adapterId: 'native', acpSessionId: 'new' })
  expect(ownEvents([ofNative]).claimsHookEvent(event(), 'native')).toBeUndefined()
  expect(ownEvents([ofNative]).claimsHookEvent(event({ prompt: ofNative.id }), 'native')).toBe('claimed')
})

test('events of programs that an agent started are told to its session', async () => {
  const onSubagentRunEnded = vi.fn<() => void>()
  const { start } = openBackEnd()
  const session = await start({ callbacks: { onSubagentRunEnded } })
  const recorded = vi.fn<OwnedHookNeighbours['subagentRuns']['started']>()
  const events = ownEvents([session], { subagentRuns: { started: recorded } })
  const route = (event: Partial<HookEvent>, parent = session.id, seeded = false) =>
    events.routeSubagentHook(parent, { type: 'activity', sessionId: 'child', ...event }, 'native', { seeded }).followed
  const origin = { originId: session.id, clientRunId: session.originRunId }

  expect(route({}, 'unknown')).toBe(false)
  // A seeded event is followed but leaves no child run in the tracker.
  expect(route({}, session.id, true)).toBe(true)
  expect(session.tracker.hasChildRuns()).toBe(false)
  // Two events of one child are one run, recorded once with the transcript path of the first.
  expect([route({ origin, transcriptPath: '/t' }), route({ origin })]).toEqual([true, true])
  expect(recorded.mock.calls).toEqual([
    [session.id, { adapterId: 'native', conversationId: 'child', startedAt: expect.any(Number), transcriptPath: '/t' }],
  ])
  // It was started by an agent that the session no longer has.
  expect(route({ origin: { ...origin, clientRunId: 'earlier' } })).toBe(false)
  // The event with an old run id also ends the run followed so far, hence the single callback.
  expect(session.tracker.hasChildRuns()).toBe(false)
  expect(onSubagentRunEnded).toHaveBeenCalledOnce()
})
