/*
 * Checks which kind of failure `kindOf` reads from the bare text of an error message.
 */
import { expect, test } from 'vitest'
import { kindOf } from './turn-failure.ts'

test.each([
  ['API Error: 529 {"type":"error","error":{"type":"overloaded_error"}}', 'overloaded'],
  ['unexpected status 502 Bad Gateway', 'server_error'],
  ['Request failed with status code 503', 'overloaded'],
  ['HTTP/1.1 500 Internal Server Error', 'server_error'],
  ['429 Too Many Requests', 'rate_limited'],
  ['You exceeded your current quota, please check your plan and billing details.', 'quota_exhausted'],
  ['Your credit balance is too low. Please go to Plans & Billing.', 'quota_exhausted'],
  ['billing_hard_limit_reached', 'quota_exhausted'],
  ['Tool failed: cannot read src/billing/invoice.ts', undefined],
  ['Tool failed: cannot read billing.test.ts', undefined],
  ['EDQUOT: quota exceeded, write', undefined],
  ['write failed: Disk quota exceeded', undefined],
  ['Syntax error at line 502 of the settings', undefined],
  ['error: 3 of 500 tests failed', undefined],
  ['Could not open /srv/rate-limit/http 500.log', undefined],
])('a turn that failed with "%s" counts as %s', (message, kind) => expect(kindOf(message)).toBe(kind))
