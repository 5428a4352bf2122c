/*
 * Pins down which lines the envelope parser lets through, which error each malformed line gets,
 * and how an announced child session becomes a signal for its parent. The cases are tables, so a
 * new rule of either parser usually means a new row.
 */
import { expect, test } from 'vitest'
import { parseAcpEnvelope, UnroutableRpcMessageError } from './rpc-envelope.ts'
import { parseSessionAnnouncement } from '#backend/agents/sessions/acp/session-announcement.ts'

// 9007199254740991 is the largest safe integer and passes as an id; the next table refuses the
// number after it. A null `result` still counts as a result, because the parser asks whether the
// member exists.
test.each([
  '{"jsonrpc":"2.0","id":"a","method":"m","_meta":{"own":1}}',
  '{"jsonrpc":"2.0","method":"m"}',
  '{"jsonrpc":"2.0","id":9007199254740991,"result":null}',
  '{"jsonrpc":"2.0","id":1,"error":{"code":-32000,"message":"No"}}',
])('%s passes as it is', (line) => {
  // Comparing with plain JSON.parse shows that nothing is stripped, `_meta` included.
  expect(parseAcpEnvelope(line)).toEqual(JSON.parse(line))
})

// The order of the parser's checks decides the error: a null id is uncorrelated without a method,
// but an invalid envelope with one.
test.each([
  { line: '[]', error: 'Invalid ACP envelope' },
  { line: '7', error: 'Invalid ACP envelope' },
  { line: '{"jsonrpc":2.0,"id":1,"method":"m"}', error: 'Invalid ACP envelope' },
  { line: '{"jsonrpc":"2.0","id":1.5,"method":"m"}', error: 'Invalid ACP envelope' },
  { line: '{"jsonrpc":"2.0","id":9007199254740992,"method":"m"}', error: 'Invalid ACP envelope' },
  { line: '{"jsonrpc":"2.0","id":null,"method":"m"}', error: 'Invalid ACP envelope' },
  { line: '{"jsonrpc":"2.0","id":null,"error":{}}', error: 'Agent reported an uncorrelated ACP error' },
  { line: '{"jsonrpc":"2.0","id":1,"method":"m","result":null}', error: 'Invalid ACP request' },
  { line: '{"jsonrpc":"2.0"}', error: 'Invalid ACP response' },
  { line: '{"jsonrpc":"2.0","id":1}', error: 'Invalid ACP response' },
  { line: '{"jsonrpc":"2.0","id":1,"method":null,"result":1}', error: 'Invalid ACP response' },
  { line: '{"jsonrpc":"2.0","id":1,"result":1,"error":{}}', error: 'Invalid ACP response' },
  { line: '{"jsonrpc":"2.0","id":1,"error":{"code":"1","message":"No"}}', error: 'Invalid ACP error' },
  { line: '{"jsonrpc":"2.0","id":1,"error":{"code":1}}', error: 'Invalid ACP error' },
  { line: 'Loading…', error: 'Unexpected token' },
])('$line is refused: $error', ({ line, error }) => {
  // A string given to toThrow matches part of the message, which is enough for the JSON parser's
  // longer syntax error.
  expect(() => parseAcpEnvelope(line)).toThrow(error)
})

test('an error about nothing can be told apart', () => {
  expect(() => parseAcpEnvelope('{"jsonrpc":"2.0","id":null,"error":{}}')).toThrow(UnroutableRpcMessageError)
})

// Missing capabilities leave `cancel` out, whereas an empty record sets it to false.
test.each([
  { name: 'without an id', update: { sessionId: '' }, info: undefined },
  { name: 'that says nothing of what it can', update: { sessionId: 'c', title: 7 }, info: {} },
  { name: 'that can nothing', update: { sessionId: 'c', capabilities: {} }, info: { cancel: false } },
  {
    name: 'that can be cancelled',
    update: { sessionId: 'c', title: 'T', capabilities: { cancel: {} }, state: { state: 'idle', stopReason: 'end' } },
    info: { title: 'T', cancel: true, state: { state: 'idle', stopReason: 'end' } },
  },
])('announces a child session $name', ({ update, info }) => {
  const beats = parseSessionAnnouncement({ sessionId: 'p', update })
  const signal = { kind: 'session-announced', parentSessionId: 'p', childSessionId: 'c', info }
  // An empty `info` is truthy, so that row still expects a link; only undefined expects none.
  expect(beats).toEqual(info ? [{ type: 'subagent-link', sessionId: 'p', signal }] : [])
})
