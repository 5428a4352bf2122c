/*
 * Checks with small tables how addresses are classified, which links a text yields, and what a
 * stored branch choice launches as.
 */
import { expect, test } from 'vitest'
import { parseBranchTarget } from '#common/links/branch-target.ts'
import { classifyAppUrl } from './app-url.ts'
import { launchStrategyFromParams } from './launch-strategy.ts'
import { findAppLinksInText } from './links-in-text.ts'

test.each([
  ['orvane://task/import?draftId=x', { kind: 'ignore' }],
  ['orvane://task/a/b', { kind: 'ignore' }],
  ['orvane://done?refresh=providers', { kind: 'refresh', marker: 'providers' }],
  ['ORVANE://TASK/NEW?refresh=account', { kind: 'deep-link', intent: { target: 'task-new' }, dropped: [] }],
])('%s is classified', (text, kind) => expect(classifyAppUrl(text)).toEqual(kind))

test('a bare reference inside a link is no link of its own', () => {
  const id = 'AAAAAAAA-0000-4000-8000-000000000000'
  // `Note:` has 5 characters and the id 36, so the first link ends at 41 and the full one starts
  // after the space. The `session:` reference follows `=`, which the bare pattern accepts, so only
  // the overlap filter keeps it out.
  expect(findAppLinksInText(`Note:${id} orvane://task/t?x=session:${id}`)).toMatchObject([
    { kind: 'note', id: id.toLowerCase(), scheme: null, start: 0, end: 41 },
    { kind: 'task', id: 't', scheme: 'orvane', start: 42 },
  ])
})

test.each([
  [{ strategy: 'pr-branch', baseBranch: 'b' }, { strategy: 'new-branch' }],
  [{ strategy: 'branch' }, { strategy: 'main' }],
  [
    { strategy: 'branch', branch: 'b' },
    { strategy: 'branch-in-place', branch: 'b' },
  ],
  [
    { strategy: 'new-branch', baseRefOverride: 'local', upstreamRemote: 'u', branchName: ' n ' },
    { strategy: 'new-branch-in-place', branchName: 'n' },
  ],
  [
    { strategy: 'new-branch', worktree: true, branch: 'b', baseRefOverride: 'local' },
    { strategy: 'new-branch', baseBranch: 'b', baseRefOverride: 'local', upstreamRemote: 'origin' },
  ],
])('the stored choice %j launches as %j', (choice, entry) => {
  // The row is laid over defaults and parsed first, so parser and launcher are tested together.
  // With `worktree` left false, `new-branch` becomes `new-branch-in-place`, loses its base and
  // remote, and has its name trimmed.
  const { value } = parseBranchTarget({
    repoId: 'r',
    value: { branch: null, worktree: false, branchName: '', ...choice },
  })!
  expect(launchStrategyFromParams('r', '/r', value)).toEqual({ repoId: 'r', repoPath: '/r', ...entry })
})
