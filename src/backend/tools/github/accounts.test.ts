/*
 * Pins down which connection is chosen for a login, and which issue references are refused with
 * which sentence.
 */
import { expect, test } from 'vitest'
import type { GitHubConnectionRow } from '../ports/github-issues-port.ts'
import { chooseAccount } from './accounts.ts'
import { parseIssueReference } from './issue-reference.ts'

/**
 * Gives back the chosen connectionId or the error message, so one pattern can check either
 * outcome. Ids are row positions: /^1$/ means that the second row won. Asking for ' ada ' against
 * 'Ada' also covers spaces and case.
 */
const choose = (rows: Partial<GitHubConnectionRow>[], host?: string) => {
  const usable = { login: 'Ada', primary: false, needsReconnect: false, renewing: false }
  const connections = async () => rows.map((row, index) => ({ connectionId: String(index), ...usable, ...row }))
  return chooseAccount({ connections }, ' ada ', host).then(
    ({ connectionId }) => connectionId,
    (err: Error) => err.message,
  )
}

// The first three rows set the ranking: primary beats order, a ready connection beats a renewing
// primary, and a renewing one beats one that needs a reconnect.
test.each<[Partial<GitHubConnectionRow>[], RegExp, string?]>([
  [[{}, { primary: true }], /^1$/],
  [[{ primary: true, renewing: true }, {}], /^1$/],
  [[{ needsReconnect: true }, { renewing: true }], /^1$/],
  [[{ needsReconnect: true }], /refuses the saved sign-in of Ada/],
  [[{ login: null }], /knows no login/],
  [[{ domain: 'http://git.test' }, { domain: 'https://git.test' }], /matches multiple installations/, 'git.test'],
])('of %j the choice is %s', async (rows, expected, host) => {
  expect(await choose(rows, host)).toMatch(expected)
})

test.each([
  ['https://git.test/a/b/issues/1', 'git.test:8443', 'host must match the host and port'],
  ['https://gitlab.com/a/b/issues/1', undefined, 'on its GitHub installation'],
  ['https://github.com/a/b/pull/1', undefined, 'is not a GitHub issue'],
  ['a/..#1', undefined, 'is not a GitHub issue'],
])('%s is no issue on %s', (reference, host, sentence) => {
  expect(() => parseIssueReference(reference, host)).toThrow(sentence)
})
