/*
 * Checks what a commit does to the stored message and to the choice to amend, when it succeeds, is
 * refused or is asked for twice. Most tests call commitChanges with ports from portsOf and a fake
 * git, then read the stores; the last one renders CommitForm in a test window. The stores and the
 * working tree state belong to the page, not to a test, so each test first writes the entries it
 * depends on.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { CodedError } from '#common/server/coded-error.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { workingTreeStateOf } from '../staging/working-tree-state.ts'
import { amendedCommits, commitMessages, writeAmendedCommit, writeCommitMessage } from './commit-messages.ts'
import { commitChanges, type CommitPorts } from './commit-flow.ts'
import { CommitForm, type CommitFormProps } from './commit-form.tsx'

const portsOf = (message: string, git: CommitPorts['git']): CommitPorts => {
  // The in-flight flag goes into the real state for this path, because commitChanges reads it back
  // from there to turn away a second call. A stub that did nothing would let both through.
  const state = workingTreeStateOf('/shop')
  return {
    git,
    t: translate as CommitPorts['t'],
    worktree: { resourceId: 'worktree', path: '/shop' },
    message,
    lastSha: undefined,
    staging: {
      stagedCount: 1,
      byPath: new Map(),
      staged: [],
      conflicted: new Set(),
    } as unknown as CommitPorts['staging'],
    readSeen: () => undefined,
    // Only a plain false skips the question about amending a pushed commit. With true or
    // undefined, the refusal in the next port would end the commit early.
    isHeadPushed: async () => false,
    confirmAmendPushed: async () => false,
    setCommitInFlight: (isCommitting) => state.set({ ...state.read(), isCommitting }),
    say() {},
    onCommitted() {},
    onFailed: vi.fn<CommitPorts['onFailed']>(),
  }
}

test.each([
  { name: 'a committed message goes', after: 'Mend the cart', left: undefined },
  { name: 'what another window writes during the commit stays', after: 'Mend the till', left: 'Mend the till' },
])('$name', async ({ after, left }) => {
  const message = 'Mend the cart'
  writeCommitMessage('worktree', message)
  // The fake git writes the message while the commit runs, as another window would. Afterwards
  // 'Mend the cart' still equals what was committed and is cleared, while 'Mend the till' differs
  // and is kept.
  await commitChanges(portsOf(message, { commit: async () => writeCommitMessage('worktree', after) }))
  expect(commitMessages.read()['worktree']).toBe(left)
})

test('a commit is amended once, however often the button is pressed', async () => {
  writeAmendedCommit('worktree', { sha: 'a1', message: '' })
  const commit = vi.fn<CommitPorts['git']['commit']>().mockResolvedValue()
  const ports = portsOf('Mend the cart', { commit })
  // Both calls wait for isHeadPushed before either has set the flag. The first to resume sets it
  // without a further wait, so the second finds it set and returns.
  await Promise.all([commitChanges(ports), commitChanges(ports)])
  expect(commit).toHaveBeenCalledOnce()
})

test('a commit that the person began to amend in another window, or before a reload, is amended', async () => {
  const key = 'orvane.changes.amended-commits'
  localStorage.setItem(key, JSON.stringify({ worktree: { sha: 'a1', message: 'Earlier' }, torn: 'a1' }))
  // The page hears of the new value through this event, as it would from another window. The entry
  // 'torn' isn't a commit, and the last expectation shows that it doesn't survive.
  window.dispatchEvent(new StorageEvent('storage', { key }))
  const commit = vi.fn<CommitPorts['git']['commit']>().mockResolvedValue()
  await commitChanges(portsOf('Earlier', { commit }))
  const options = { amend: true, expected: { stagedPaths: [], headSha: 'a1', files: [] } }
  expect(commit.mock.calls).toEqual([['/shop', 'Earlier', options]])
  expect(amendedCommits.read()).toEqual({})
})

test.each([
  { name: 'the message of a commit that is no longer the last goes', message: 'Earlier', left: undefined },
  { name: 'what the person has made of it stays', message: 'Earlier, mended', left: 'Earlier, mended' },
])('$name', async ({ message, left }) => {
  // The stored message ends in a newline and the field's text doesn't, yet the two have to count
  // as the same for the first case to lose its message.
  writeAmendedCommit('worktree', { sha: 'a1', message: 'Earlier\n' })
  writeCommitMessage('worktree', message)
  const commit = () => Promise.reject(new CodedError('HEAD_CHANGED', 'Another commit'))
  await commitChanges(portsOf(message, { commit }))
  expect([commitMessages.read()['worktree'], amendedCommits.read()['worktree']]).toEqual([left, undefined])
})

test('a commit that was merged since somebody chose to amend it gets a new one after it', async () => {
  writeAmendedCommit('worktree', { sha: 'a1', message: 'Earlier' })
  writeCommitMessage('worktree', 'Earlier')
  const { staging, worktree } = portsOf('', { commit: async () => {} })
  const actions = { staging, stagingBusy: new Set() }
  // An `aheadOfBase` of 0 means that the branch has no commit of its own, which makes the form
  // drop the choice as soon as it is drawn.
  const props = { taskId: null, worktree, actions, status: { aheadOfBase: 0 } } as unknown as CommitFormProps
  await openTestWindow({
    pages: { dashboard: () => <CommitForm {...props} /> },
    client: { git: { getLastCommit: async () => ({ sha: 'a1', message: 'Earlier' }) as never } },
  })
  await expect.element(page.getByRole('checkbox', { name: 'Amend last commit' })).not.toBeChecked()
  await expect.element(page.getByRole('button', { name: 'Commit', exact: true })).toBeVisible()
  expect([commitMessages.read()['worktree'], amendedCommits.read()['worktree']]).toEqual([undefined, undefined])
})
