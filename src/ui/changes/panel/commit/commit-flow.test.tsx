import { expect, test, vi } from 'vitest'
import type { LastCommit } from '#common/git/status.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { workingTreeStateOf } from '../staging/working-tree-state.ts'
import { changeCommitDraft, commitDraftOf } from './commit-drafts.ts'
import { commitMessages, writeCommitMessage } from './commit-messages.ts'
import { commitChanges, type CommitPorts } from './commit-flow.ts'

const portsOf = (message: string, git: CommitPorts['git']): CommitPorts => {
  const state = workingTreeStateOf('/shop')
  return {
    git,
    t: translate as CommitPorts['t'],
    worktree: { resourceId: 'worktree', path: '/shop' },
    message,
    lastSha: undefined,
    staging: { stagedCount: 1, byPath: new Map() } as unknown as CommitPorts['staging'],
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
  await commitChanges(portsOf(message, { commit: async () => writeCommitMessage('worktree', after) }))
  expect(commitMessages.read()['worktree']).toBe(left)
})

test('a commit is amended once, however often the button is pressed', async () => {
  changeCommitDraft('worktree', { amend: { sha: 'a1' } as LastCommit })
  const commit = vi.fn<CommitPorts['git']['commit']>().mockResolvedValue()
  const ports = portsOf('Mend the cart', { commit })
  await Promise.all([commitChanges(ports), commitChanges(ports)])
  expect(commit).toHaveBeenCalledOnce()
})

test.each([
  { name: 'the message of a commit that is no longer the last goes', message: 'Earlier', left: undefined },
  { name: 'what the person has made of it stays', message: 'Earlier, mended', left: 'Earlier, mended' },
])('$name', async ({ message, left }) => {
  changeCommitDraft('worktree', { amend: { sha: 'a1', message: 'Earlier\n' } as LastCommit })
  writeCommitMessage('worktree', message)
  const commit = () => Promise.reject(new CodedError('HEAD_CHANGED', 'Another commit'))
  await commitChanges(portsOf(message, { commit }))
  expect([commitMessages.read()['worktree'], commitDraftOf('worktree').read().amend]).toEqual([left, null])
})
