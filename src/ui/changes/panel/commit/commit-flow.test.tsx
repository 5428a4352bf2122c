import { expect, test, vi } from 'vitest'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { commitMessages, writeCommitMessage } from './commit-messages.ts'
import { commitChanges, type CommitPorts } from './commit-flow.ts'

test.each([
  { name: 'a committed message goes', after: 'Mend the cart', left: undefined },
  { name: 'what another window writes during the commit stays', after: 'Mend the till', left: 'Mend the till' },
])('$name', async ({ after, left }) => {
  const message = 'Mend the cart'
  writeCommitMessage('worktree', message)
  await commitChanges({
    git: { commit: async () => writeCommitMessage('worktree', after) },
    t: translate as CommitPorts['t'],
    worktree: { resourceId: 'worktree', path: '/shop' },
    message,
    lastSha: undefined,
    staging: { stagedCount: 1, byPath: new Map() } as unknown as CommitPorts['staging'],
    isHeadPushed: async () => false,
    confirmAmendPushed: async () => false,
    setCommitInFlight() {},
    say() {},
    onCommitted() {},
    onFailed: vi.fn<CommitPorts['onFailed']>(),
  })
  expect(commitMessages.read()['worktree']).toBe(left)
})
