import { expect, test } from 'vitest'
import { isSensitiveFieldName, redactSecrets } from './redact-secrets.ts'

const chars = (count: number) => 'aB3'.repeat(count).slice(0, count)

test.each([
  ['a pat field keeps its key', `{"PAT" : "a\\"b", 'pat':'c'}`, `{"PAT" : "[redacted]", 'pat':"[redacted]"}`],
  ['a pat value may be cut off', `{"pat":"half of it`, `{"pat":"[redacted]"`],
  ['bearer and basic credentials', 'Bearer a.b-c_d=, Basic dXNlcjpwYXNz', 'Bearer [redacted], Basic [redacted]'],
  ['a token option with =', 'run --token=abc --token="a b" x', 'run --token=[redacted] --token=[redacted] x'],
  ['a token option with a blank', `run --token 'a b' x`, 'run --token [redacted] x'],
  ['a token option before another option', 'run --token --verbose', 'run --token --verbose'],
  ['a GitHub token of 16 characters', `ghp_${chars(16)}.`, '[redacted].'],
  ['a GitHub token that is too short', `ghp_${chars(15)}`, `ghp_${chars(15)}`],
  [
    'tokens of GitLab, Linear and Atlassian',
    `glpat-${chars(20)}. lin_api_${chars(40)} ATATT${chars(30)}=A1`,
    '[redacted]. [redacted] [redacted]',
  ],
  [
    "Trello's header",
    'OAuth oauth_consumer_key="k", oauth_token="t"',
    'OAuth oauth_consumer_key="k", oauth_token="[redacted]"',
  ],
  ['a fine-grained GitHub token', `github_pat_${chars(20)}`, '[redacted]'],
  ['a Slack token', `xoxb-${chars(10)}`, '[redacted]'],
  ['keys of model providers', `sk-ant-a1 sk-${chars(20)} sk-short`, '[redacted] [redacted] sk-short'],
  ['a key header', 'x-api-key = abc; Auth-Token:def', 'x-api-key: [redacted]; Auth-Token: [redacted]'],
  ['the user part of an address', 'git+ssh://me:pass@host/x', 'git+ssh://[redacted]@host/x'],
  ['a password with an at sign', 'https://me:p@ss@host/x', 'https://[redacted]@host/x'],
  ['a mail address', 'me@host', 'me@host'],
  ['a JSON field', '{"Token":"a\\"b","other":"c"}', '{"Token":"[redacted]","other":"c"}'],
  ['a field without quotes', '{token: "abc"}', '{token: "abc"}'],
  [
    'credentials in the query of an address',
    'GET /x?token=abc&page=2&code=def#access_token=ghi ok',
    'GET /x?token=[redacted]&page=2&code=[redacted]#access_token=[redacted] ok',
  ],
  ['a query without credentials', '/x?tokens=3&barcode=4', '/x?tokens=3&barcode=4'],
])('%s', (_name, text, expected) => {
  expect(redactSecrets(text)).toBe(expected)
  expect(redactSecrets(expected)).toBe(expected)
})

test('long texts without an end to their quotes take no long time', () => {
  const start = performance.now()
  for (const text of ['"pat":"\\', '"token":"', 'a://', '--token ', 'x-api-key ']) redactSecrets(text.repeat(50_000))
  expect(performance.now() - start).toBeLessThan(5_000)
})

test('field names are sensitive in every spelling', () => {
  const names = ['accessToken', 'GITHUB_TOKEN', 'x-api-key', 'pat', 'Set-Cookie', 'inputTokens', 'path', 'tokenDigest']
  expect(names.filter(isSensitiveFieldName)).toEqual(names.slice(0, 5))
})
