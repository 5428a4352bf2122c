/*
 * Has a scripted agent send updates, members, a notification and a request that the protocol
 * doesn't define. The updates are read twice, from the stored history and from a live socket, and
 * both must agree. The turn has to complete in spite of it all.
 */
import { expect, test } from 'vitest'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openAgentPage } from './testing/test-agent-page.ts'

test('an agent may say more than the protocol knows, and pages get it as it was said', async () => {
  // An update of an unknown type, with nested data that must come back equal.
  const forecast = { sessionUpdate: 'forecast', sky: { clouds: 3 }, _meta: { 'other.example/unit': 'okta' } }
  // The type is known here, but the kind, the mood and the type of the content are not.
  const call = {
    sessionUpdate: 'tool_call',
    toolCallId: 'call',
    title: 'Look up',
    kind: 'divination',
    status: 'pending',
    mood: 'good',
    content: [{ type: 'hologram', depth: 2 }],
    _meta: { 'other.example/trace': { id: 7 } },
  }
  // Printed as a raw line of JSON-RPC. Its id, `theirs`, is what finds the reply in the agent's
  // log.
  const question = { jsonrpc: '2.0', id: 'theirs', method: '_other.example/ask', params: { anything: true } }
  const { start, settled, ask, agent, page } = await openAgentPage({
    initialize: { _meta: { 'other.example/build': 1 }, agentCapabilities: { loadSession: true, divination: true } },
    session: { _meta: { 'other.example/room': 'b' }, horoscope: 'fine' },
  })
  // Opened before the session starts, since the live updates are later compared with the whole
  // history.
  const socket = page.openSocket()
  const live: SessionUpdate[] = []
  socket.on('message', (content: Buffer) => {
    const { type, data } = JSON.parse(content.toString()) as { type: string; data: { update: SessionUpdate } }
    if (type === 'session-update') live.push(data.update)
  })

  const sessionId = await start({
    initialPrompt: promptOf(
      { do: 'update', update: forecast, _meta: { 'other.example/seq': 1 } },
      { do: 'notify', method: '_other.example/beat', params: { at: 1 } },
      { do: 'print', text: `${JSON.stringify(question)}\n` },
      { do: 'update', update: call },
      { do: 'end', answer: { _meta: { 'other.example/cost': 0 } } },
    ),
  })
  // `errored` ends the wait as well, so a failed turn shows up in the comparison below and not as
  // a timeout.
  await settled(sessionId, 'unread', 'errored')

  const history = await ask<SessionHistoryPage>(`/agent/session-history?sessionId=${sessionId}`)
  const stored = history.updates.map(({ update }) => update)
  // Leaves out the first two entries. The notification, the raw request and the `_meta` around an
  // update leave no trace in the rest.
  expect(stored.slice(2)).toEqual([
    { type: 'session_update', update: forecast },
    { type: 'session_update', update: call },
    { type: 'turn_complete', stopReason: 'end_turn' },
  ])
  await waitUntil(() => live.length === stored.length, { what: 'the live updates' })
  expect(live).toEqual(stored)
  const [reply] = agent.log().filter(({ text }) => text.startsWith('{"jsonrpc":"2.0","id":"theirs"'))
  // JSON-RPC's code for a method that wasn't found.
  expect(JSON.parse(reply!.text)).toMatchObject({ error: { code: -32601 } })
}, 60_000)
