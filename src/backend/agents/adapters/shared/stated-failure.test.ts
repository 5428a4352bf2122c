/*
 * Checks which retry kind a failure message gets from its words alone, and that a status or phrase
 * further on in a sentence gets none.
 */
import { expect, test } from 'vitest'
import { statedRetryKind } from './stated-failure.ts'

// Position decides. In `error: 3 of 500 tests failed` the number after the opening is 3, not one
// from 400 to 599, so the 500 behind it is ignored; `429 Too Many Requests` begins with its
// status.
test.each([
  ['API Error: 529 {"type":"error","error":{"type":"overloaded_error"}}', 'overloaded'],
  ['API error (status 503 Service Unavailable)', 'overloaded'],
  ['HTTP error 529: try later', 'overloaded'],
  ['unexpected status 502 Bad Gateway', 'server_error'],
  ['Request failed with status code 503', 'overloaded'],
  ['HTTP/1.1 500 Internal Server Error', 'server_error'],
  ['429 Too Many Requests', 'rate_limited'],
  ['402 Payment Required', 'quota_exhausted'],
  ['API Error: Unable to connect to API (ENOTFOUND)', 'server_error'],
  ['TypeError: fetch failed', 'server_error'],
  ['connect ECONNREFUSED 10.0.0.1:443', 'server_error'],
  ['You have reached your quota and are rate limited', undefined],
  ['Tool failed: cannot read src/billing/invoice.ts', undefined],
  ['EDQUOT: quota exceeded, write', undefined],
  ['Syntax error at line 502 of the settings', undefined],
  ['error: 3 of 500 tests failed', undefined],
  ['The tests say: connect ECONNREFUSED 127.0.0.1:5432, status 503', undefined],
])('a model request that failed with "%s" counts as %s', (message, kind) => expect(statedRetryKind(message)).toBe(kind))
