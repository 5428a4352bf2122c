/*
 * Checks what the two write refreshers announce, with a real emitter and stubs for the links and
 * reads. The events are collected in order and compared at the end, so the test covers their
 * names, their payloads and that there are no others.
 */
import { expect, test, vi } from 'vitest'
import { createIssueWriteRefresher, createPullRequestWriteRefresher } from './write-refreshers.ts'
import { openTestBackend } from '../testing/test-backend.ts'

test('a write to GitHub is announced even when what it changes here fails', () => {
  const { events } = openTestBackend().root
  const heard: unknown[] = []
  for (const name of [
    'github-pull-request-written',
    'github-issue-written',
    'github-enterprise-issues-changed',
  ] as const) {
    events.on(name, (payload) => heard.push([name, payload]))
  }
  // Stands in for the link step of a pull request, which runs before the announcement.
  const fail = () => {
    throw new Error('snapshot failed')
  }
  const links = {
    applyGitHubPullRequestWrite: fail,
    afterLinksMerged: vi.fn<(...args: unknown[]) => void>(),
    applyGitHubIssueWrite: vi.fn<(...args: unknown[]) => void>(),
    applyGitHubIssueIdentityDeletion: vi.fn<(...args: unknown[]) => void>(),
  }
  const reads = {
    dropPullRequestReadsAfterWrite: vi.fn<(...args: unknown[]) => void>(),
    dropIssueReadsAfterWrite: vi.fn<(...args: unknown[]) => void>(),
  }
  const pullRequests = createPullRequestWriteRefresher({ reads, links, events })
  const issues = createIssueWriteRefresher({ reads, links, events })
  const [at, moved] = [
    { owner: 'o', repo: 'r', number: 1 },
    { owner: 'o', repo: 'old', number: 9 },
  ]
  const issue = { ...at, nodeId: 'n2' }

  expect(() => pullRequests.refresh({ pullRequest: at, status: 'merged' }, {})).toThrow('snapshot failed')
  // Without a pull request the failing link step is skipped, so this call does not throw and its
  // event has an empty payload.
  pullRequests.refresh({ status: 'merged' }, {})
  // Repository and number both differ from before, so the old coordinate is sent as `previous`.
  // The node id went from 'n1' to 'n2', so the expected one is sent too.
  issues.refresh(issue, { ...moved, expectedNodeId: 'n1' }, false, false, {})
  // Neither the coordinate nor the node id changed, so `previous` and `expectedNodeId` are left
  // out. The domain selects the event for GitHub Enterprise.
  issues.refresh(issue, { ...at, expectedNodeId: 'n2' }, true, false, { domain: 'git.example' })
  // When the identity itself is deleted, the event carries only node ids and no coordinate.
  issues.refresh(issue, { ...at, expectedNodeId: 'n1' }, true, true, {})
  expect(heard).toEqual([
    ['github-pull-request-written', { coordinate: at }],
    ['github-pull-request-written', {}],
    ['github-issue-written', { ...issue, expectedNodeId: 'n1', deleted: false, previous: moved }],
    ['github-enterprise-issues-changed', { domain: 'git.example', issue: { ...issue, deleted: true } }],
    ['github-issue-written', { nodeId: 'n2', expectedNodeId: 'n1', deleted: true }],
  ])
})
