/*
 * Feeds updates, permission requests and signals to the registry and checks which card each child
 * ends up under. `root` is the parent conversation; another session id counts as a child. Most
 * checks depend on the calls before them, because the registry ties children to calls by order of
 * arrival.
 */
import { expect, test } from 'vitest'
import { readToolCallMeta } from '#common/agents/tool-call-meta.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { recordOf } from '#common/json/read.ts'
import { SubagentLinkRegistry } from './subagent-links.ts'

const context = { rootSessionId: 'root' }
const options = { standardSubagents: true }
/**
 * Brings no news by itself, so an announcement with it shows only what the registry adds of its
 * own accord.
 */
const untold = { title: undefined, description: undefined }
const call = (toolCallId: string, more = {}) => ({ sessionUpdate: 'tool_call', toolCallId, title: 'Read', ...more })
const markedAs = (id: string) => ({ _meta: { 'opencode/child-session': { id, parentID: 'root' } } })
const parentOf = (update: unknown) => readToolCallMeta(recordOf(update)?._meta)?.parentToolCallId

/**
 * `ingest` reads `at.links` anew each time and so reaches the restored registry after `restart`.
 * The returned `links` remains the first one; use what `restart` answers instead.
 */
function open() {
  const { logger, lines } = createRecordingLogger()
  const at = { links: new SubagentLinkRegistry(logger, options) }
  const ingest = (sessionId: string, update: object) =>
    at.links.ingest({ sessionId, update: update as AcpSessionUpdate }, context).update
  // The trip through JSON shows that the state survives being stored as text.
  const restart = () =>
    (at.links = SubagentLinkRegistry.restore(JSON.parse(JSON.stringify(at.links.toState())), logger, options))
  return { links: at.links, ingest, restart, lines, logger }
}

test('an announced child gets a card, under which its steps and requests go, also after a restart', () => {
  const { links, ingest, restart } = open()
  expect(ingest('c1', call('t1'))).toBeNull()
  expect(
    links.announceSessionChild('root', 'c1', { title: 'Search', description: 'Find it', cancel: true }),
  ).toMatchObject([
    {
      sessionUpdate: 'tool_call',
      toolCallId: 'c1',
      title: 'Search',
      rawInput: { prompt: 'Find it' },
      status: 'in_progress',
    },
  ])
  const restored = restart()
  // Empty because both the card and the cancellable mark came back with the state; a lost one
  // would produce an update.
  expect(restored.announceSessionChild('root', 'c1', { ...untold, cancel: true })).toEqual([])
  expect(restored.cancellableChild('c1')).toBe('c1')
  expect(ingest('c1', call('t1'))).toMatchObject({ toolCallId: 'c1:t1', _meta: { orvane: { parentToolCallId: 'c1' } } })
  // Dropped although the child has a card: a child's mode is not among the kinds that pass.
  expect(ingest('c1', { sessionUpdate: 'current_mode_update', currentModeId: 'plan' })).toBeNull()
  // The same call, named in three ways: by the child's own id, with the prefix already there, and
  // through the parent's session. The last is found only because the call ingested above is still
  // running as 'c1:t1'.
  for (const [sessionId, toolCallId] of [
    ['c1', 't1'],
    ['c1', 'c1:t1'],
    ['root', 't1'],
  ]) {
    expect(restored.ingestPermission({ sessionId, toolCall: { toolCallId } }, context).params.toolCall).toMatchObject({
      toolCallId: 'c1:t1',
    })
  }
  const told = (state: string, stopReason?: string) =>
    restored.announceSessionChild('root', 'c1', { ...untold, state: { state, stopReason } })
  expect(told('idle', 'cancelled')).toMatchObject([{ status: 'failed', _meta: { orvane: { interrupted: true } } }])
  // Needs the end above: 'running' is news only for a card that is no longer live.
  expect(told('running')).toMatchObject([{ status: 'in_progress' }])
})

test("the parent's own updates pass untouched", () => {
  const update = call('t1')
  // `toBe` asks for the same object, not an equal copy.
  expect(open().ingest('root', update)).toBe(update)
})

test('children that were guessed crosswise are swapped when a spawning call names its own', () => {
  const { ingest, lines } = open()
  for (const id of ['first', 'second']) ingest('root', call(id, { title: 'task' }))
  // Child 'b' speaks first and so gets the oldest free call, 'first'; 'a' gets 'second'.
  expect(['b', 'a'].map((child) => parentOf(ingest('root', call(`${child}1`, markedAs(child)))))).toEqual([
    'first',
    'second',
  ])
  ingest('root', {
    sessionUpdate: 'tool_call_update',
    toolCallId: 'first',
    status: 'completed',
    rawOutput: { metadata: { sessionId: 'a' } },
  })
  // The result of 'first' named 'a', so 'b' takes over 'second', the call that 'a' had been given
  // by guess.
  expect(['b', 'a'].map((child) => parentOf(ingest('root', call(`${child}2`, markedAs(child)))))).toEqual([
    'second',
    'first',
  ])
  expect(lines).toMatchObject([{ fields: { toolCallId: 'first', guessedToolCallId: 'second' } }])
})

test('of more than 500 spawning calls the oldest is forgotten', () => {
  const { ingest } = open()
  // Makes 501 calls, spawn0 to spawn500. The last one exceeds the bound and pushes out spawn0, so
  // the child gets spawn1.
  for (let n = 0; n <= 500; n++) ingest('root', call(`spawn${n}`, { title: 'task' }))
  expect(parentOf(ingest('root', call('t', markedAs('child'))))).toBe('spawn1')
})

test('a thread keeps the card of its first call, where it can be written to', () => {
  const { links, ingest } = open()
  const thread = (threadId: string, path: string) => ({
    _meta: { codex: { subagent: { threadId, path, activity: 'started' } } },
  })
  ingest('root', call('start', thread('t1', '/root/a')))
  // The path '/root/a/b' lies under '/root/a', whose card is 'start'.
  expect(parentOf(ingest('root', call('nested', thread('t2', '/root/a/b'))))).toBe('start')
  // An update, not a new call: the thread's address already leads to the card 'start'.
  expect(links.announceSessionChild('root', 't1', untold)).toMatchObject([
    { sessionUpdate: 'tool_call_update', toolCallId: 'start' },
  ])
  expect(links.relayAddressOf('start')).toBe('/root/a')
})

test('a named agent that fails says why on its card, and a malformed state is no obstacle', () => {
  // Nothing of this state is kept: 7 is no pair, 'a' has no card, the card of 'b' is no text, and
  // `cards` is no list.
  const links = SubagentLinkRegistry.restore({ parents: [7, ['a'], ['b', 1]], cards: 'x' }, open().logger, options)
  links.link({ kind: 'agent-started', agentId: 'a', toolCallId: 't' })
  // The call 't' was never seen running, so a completed end would show nothing; a failure is
  // reported all the same.
  expect(links.link({ kind: 'agent-ended', agentId: 'a', end: 'failed', reason: 'No model' })).toMatchObject([
    { toolCallId: 't', status: 'failed', _meta: { orvane: { failure: 'No model' } } },
  ])
})
