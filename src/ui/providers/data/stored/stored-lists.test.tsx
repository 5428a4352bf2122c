/*
 * Checks the stored lists through the real localStorage, mostly with the issue list. `readAnew`
 * forgets what is held in memory first, so that the answer has to come from storage and through
 * the parser.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { ProviderIssueRow } from '#common/providers/rows.ts'
import { parseIssueRow, parsePullRequestRow, persistedIssues as list } from './persisted-lists.ts'

/**
 * The host goes into the address, which is all that tells two installations of one provider apart.
 */
const row = (id: string, providerId: ProviderIssueRow['providerId'] = 'github', host = 'github.com') => ({
  providerId,
  issue: {
    id,
    identifier: id,
    url: `https://${host}/ada/shop/issues/${id}`,
    title: id,
    description: '',
    issueType: '',
    assignees: [],
    capturedAt: 1,
  },
})
const stored = () => localStorage.getItem('orvane.providers.issues')
/** As a new window finds it. */
const readAnew = () => {
  // Without this `read` would return the list that `write` left in memory.
  list.forget()
  return list.read()?.pages.flatMap(({ issues }) => issues.map(({ issue }) => issue.id))
}

// The cache lives as long as the module, so both its memory and its storage are emptied before
// each test.
beforeEach(() => {
  list.clear()
  vi.useRealTimers()
})

test('a list that has not changed is written anew only to say that it still holds', () => {
  vi.useFakeTimers({ now: 1_000_000 })
  // The same array has to be passed each time, as the cache knows an unchanged list by its
  // identity.
  const rows = [row('1')]
  list.write(rows)
  const first = stored()
  // Only 60,000 ms have passed, less than the 300,000 after which the time is renewed, so nothing
  // is written.
  vi.advanceTimersByTime(60_000)
  list.write(rows)
  expect(stored()).toBe(first)
  // Now 360,000 ms have passed since the first write: the rows stay and `savedAt` moves from
  // 1,000,000 to 1,360,000.
  vi.advanceTimersByTime(300_000)
  list.write(rows)
  expect(JSON.parse(stored()!)).toEqual({ ...JSON.parse(first!), savedAt: 1_360_000 })
  // Eight days are more than the seven a list lasts, so reading it also removes the key.
  vi.advanceTimersByTime(8 * 24 * 3_600_000)
  expect([readAnew(), stored()]).toEqual([undefined, null])
})

test('long descriptions leave the browser room for what people write', () => {
  const long = (id: string, length: number) => {
    const { issue, ...rest } = row(id)
    return { ...rest, issue: { ...issue, description: 'x'.repeat(length) } }
  }
  // Of 500,000 characters the first row leaves less than 200,000. The second does not fit and is
  // skipped, but the short third one still does.
  list.write([long('1', 300_000), long('2', 300_000), row('3')])
  expect(readAnew()).toEqual(['1', '3'])
  // No row fits, so the list stored before goes as well.
  list.write([long('4', 600_000)])
  expect(readAnew()).toBeUndefined()
})

test('the rows of a disconnected installation go, and with the last one the list', () => {
  list.write([row('1'), row('2', 'githubEnterprise', 'one.test'), row('3', 'githubEnterprise', 'two.test')])
  // Row 1 has another provider and row 3 another origin, so only row 2 goes.
  list.removeProvider('githubEnterprise', 'https://one.test')
  expect(readAnew()).toEqual(['1', '3'])
  list.removeProvider('githubEnterprise')
  list.removeProvider('github')
  expect([readAnew(), stored()]).toEqual([undefined, null])
})

test('a stored row keeps what lasts, and one that breaks a rule is dropped', () => {
  const { issue } = row('I_1')
  const full = {
    ...issue,
    githubIssueNodeId: 'I_1',
    labels: [{ name: 'bug' }],
    providerState: { name: 'Shipped', category: 'DONE' },
  }
  // `labels` is not among the kept fields, and the closed state comes from the category alone.
  const parsed = parseIssueRow({ providerId: 'github', issue: full })?.issue
  expect(parsed).toEqual({ ...issue, githubIssueNodeId: 'I_1', providerState: full.providerState, state: 'closed' })
  expect(
    parseIssueRow({ providerId: 'github', issue: { ...full, githubIssueNodeId: 'I_2' } })?.issue,
  ).not.toHaveProperty('githubIssueNodeId')
  // An unknown provider, a title that is not text and a value that is no record each fail on their
  // own.
  const broken = [{ providerId: 'gitea', issue }, { providerId: 'github', issue: { ...issue, title: 1 } }, null]
  expect(broken.map(parseIssueRow)).toEqual([undefined, undefined, undefined])
})

test('a stored pull request whose fork is gone is not taken for one of the repository itself', () => {
  const texts = { id: 'P1', title: 'Paint', description: '', url: 'https://a.dev', state: 'open', repoName: 'shop' }
  const pullRequest = {
    ...texts,
    capturedAt: 1,
    number: 1,
    timestampCreatedAt: '2026-01-01',
    merged: false,
    draft: false,
    headBranch: 'main',
    headRepoUnknown: true,
  }
  expect(parsePullRequestRow({ providerId: 'github', pullRequest })?.pullRequest).toEqual(pullRequest)
})
