/*
 * Checks how the clean-up judges branches and worktrees, and what its deletions do and tell. The
 * judging functions get small hand-built records. The deletion flows run against fake requests
 * that keep just enough state to refuse or change their answer, with the toast methods spied on so
 * that the messages and their buttons can be read and clicked.
 */
import { expect, test, vi } from 'vitest'
import type { BatchUpdateItem } from '#common/git/batch-update.ts'
import type { BranchInventoryEntry } from '#common/git/branch-inventory.ts'
import type { WorktreeLock } from '#common/git/deletion-guard.ts'
import type {
  ReclaimAnswer,
  ReclaimOptions,
  ReclaimSkip,
  ReclaimTarget,
  WorktreeInventoryEntry,
} from '#common/git/worktree-inventory.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { orderByBase } from './batch-runs.ts'
import { batchItemText } from './batch-update-results.tsx'
import { branchEvidence, branchRefusalText, buildBranchRows, isStaleBranch } from './branches.ts'
import { deleteBranches } from './delete-branches.ts'
import { groupCleanupRows, isSafe } from './inventory-groups.ts'
import { inSteps, reclaimSkipToast, runReclaim } from './reclaim.tsx'

/**
 * A local, unmerged branch without a pull request, so each test names only what differs. The cast
 * covers fields that are left out, such as `sha`.
 */
const branch = (name: string, fields: Partial<BranchInventoryEntry> = {}) =>
  ({
    name,
    kind: 'local',
    remote: null,
    upstreamGone: false,
    worktreePath: null,
    isBase: false,
    merged: false,
    pullRequest: null,
    ...fields,
  }) as BranchInventoryEntry

test('a branch and its copies on remotes are one row, which follows the local one', () => {
  const remote = { kind: 'remote', remote: 'origin' } as const
  // `origin/a` and `a` fall together into one row, as the remote's name isn't part of the branch's
  // own.
  const rows = buildBranchRows([
    branch('origin/a', { ...remote, merged: true }),
    branch('a', { upstreamGone: true }),
    branch('origin/b', { ...remote, merged: true }),
    branch('c', { pullRequest: { number: 7, url: '', state: 'open' } }),
  ])
  // Row `a` isn't merged although its remote copy is, because the local branch decides. `b` has no
  // local one, so its copy speaks for it.
  expect(rows.map(({ name, merged, remotes }) => [name, merged, remotes.length])).toEqual([
    ['a', false, 1],
    ['b', true, 1],
    ['c', false, 0],
  ])
  expect(rows.map((row) => branchEvidence(row, 'main').map(({ kind }) => kind))).toEqual([
    ['upstreamGone'],
    ['branchMerged'],
    [],
  ])
  // With null as the second argument, the lost upstream is enough to make `a` stale, while being
  // merged isn't enough for `b`.
  expect(rows.map((row) => isStaleBranch(row, null))).toEqual([true, false, false])
})

test('stacked branches are updated from the bottom to the top', () => {
  // Each item reads as branch, then base. `c` names its base as `origin/b`, which is found through
  // the push target of `b`. `y` and `z` rest on each other, so the ordering must also end when
  // there is no bottom.
  const items = ['c>origin/b', 'x>main', 'b>a', 'a>main', 'y>z', 'z>y'].map((item) => {
    const [branch = '', base = ''] = item.split('>')
    return { branch, base, pushTarget: { remote: 'origin', branch } }
  })
  // `c` comes first in the input, yet `a` and `b` must go before it. Both members of the circle
  // are still there, each once.
  expect(orderByBase(items).map(({ branch }) => branch)).toEqual(['a', 'b', 'c', 'x', 'z', 'y'])
})

test('a refusal says what is in the way', () => {
  // Builds an error that carries a code and sometimes data, the two things the text is chosen by.
  const refusal = (code: string, data?: object) =>
    branchRefusalText(t, Object.assign(new Error('git said no'), { code, data }))
  expect(refusal('BRANCH_NOT_MERGED')).toBe('it is not fully merged')
  expect(refusal('checked-out', { worktreePath: '/w' })).toBe('it is checked out in /w')
  // Without a path the sentence ends early instead of naming undefined, and an unknown code falls
  // back to the error's own message.
  expect(refusal('checked-out')).toBe('it is checked out')
  expect(refusal('other')).toBe('git said no')
})

test('a branch that was never merged outlives its deleted copy on the remote', async () => {
  const error = vi.spyOn(toast, 'error').mockReturnValue('')
  const remote = branch('origin/a', { kind: 'remote', remote: 'origin', sha: '1' })
  const row = buildBranchRows([branch('a', { sha: '1' }), remote])[0]!
  // The refs that still exist. The fake calls take them out, so what is left at the end shows the
  // order in which they ran.
  const left = new Set(['a', 'origin/a'])
  const git = {
    // Like `git branch -d`.
    async deleteLocalBranch() {
      // Refuses once the remote copy is gone. Were the local branch deleted first, this would let
      // it through and its commits would be left nowhere.
      if (!left.has('origin/a')) throw Object.assign(new Error(), { code: 'BRANCH_NOT_MERGED' })
      left.delete('a')
    },
    deleteRemoteBranch: async () => void left.delete('origin/a'),
  }
  await deleteBranches(t, git, [{ repoId: 'r', row, remotes: row.remotes }])
  expect([...left]).toEqual(['a'])
  // One toast, for the local branch alone. Its single action is the forced deletion, which is
  // offered because this code means that commits may be lost.
  expect(error.mock.calls).toMatchObject([[{ message: 'a: it is not fully merged', actions: [{}] }]])
})

/**
 * The path follows from the id, so `a` lies at `/w/a`. Guard, live sessions and inspection time
 * aren't set; tests that need them add them.
 */
const entry = (worktreeId: string, fields: Partial<WorktreeInventoryEntry> = {}) =>
  ({
    worktreeId,
    repoId: 'r',
    repoName: 'shop',
    path: `/w/${worktreeId}`,
    branch: worktreeId,
    activity: 'unclaimed',
    idleDays: null,
    ...fields,
  }) as WorktreeInventoryEntry

test('what is likeliest to go stands first', () => {
  const entries = [
    entry('busy', { activity: 'active', idleDays: 90 }),
    entry('b'),
    entry('a'),
    entry('old', { idleDays: 3 }),
    entry('over', { activity: 'finished' }),
  ]
  const [group] = groupCleanupRows(entries, new Map([['r', 'Shop']]), new Map())
  expect(group).toMatchObject({ repoName: 'Shop' })
  // Activity weighs most: `over` is finished and leads, while `busy` is last despite 90 idle days.
  // Among the unclaimed, `old` with 3 days precedes `a` and `b`, whose unknown idle time counts as
  // 0 and who are then sorted by name.
  expect(group!.entries.map(({ worktreeId }) => worktreeId)).toEqual(['over', 'old', 'a', 'b', 'busy'])
})

test('what an archived task has left can go, but no main checkout and nothing of an open task', () => {
  const unpushed = { kind: 'counts', aheadBy: 0 }
  const guard = { lock: null, isMainWorktree: false, uncommittedFiles: 0, unpushed } as WorktreeInventoryEntry['guard']
  // Meets every condition of `isSafe`, so each case below fails or passes by the one field it
  // changes.
  const clean = entry('a', { inspectedAt: '2026-01-01T00:00:00Z', liveSessions: 0, guard })
  const locked = (kind: WorktreeLock['kind']) => ({ lock: { kind, reason: null, task: null } })
  const canGo = (fields: Partial<typeof guard>) => isSafe({ ...clean, guard: { ...guard, ...fields } })
  expect([{}, locked('staleTask')].map(canGo)).toEqual([true, true])
  expect([{ isMainWorktree: true }, locked('task')].map(canGo)).toEqual([false, false])
  // `isBase` belongs to the entry and not to its guard, so `canGo` can't set it.
  expect(isSafe({ ...clean, isBase: true })).toBe(false)
})

test('a branch that stays although its worktree went is told with its reason', async () => {
  const warning = vi.spyOn(toast, 'warning').mockReturnValue('')
  // The worktree itself was removed; only its branch was refused.
  const gone = {
    repoId: 'r',
    worktreePath: '/w/a',
    worktreeId: 'a',
    branchDeleted: false,
    branchError: 'It has moved.',
  }
  const onRemoved = vi.fn<(ids: ReadonlySet<string>) => void>()
  const request = async () => ({ removed: [gone], skipped: [] })
  await runReclaim([entry('a')], { deleteBranches: true }, { t, request, onRemoved, refresh: () => {} })
  expect(warning.mock.calls).toMatchObject([
    [{ items: [{ primary: 'a', secondary: 'shop', detail: 'It has moved.' }] }],
  ])
  // It counts as removed even though the branch stayed, so the view takes it off the picks.
  expect(onRemoved).toHaveBeenCalledWith(new Set(['a']))
})

/**
 * Comes with the answer that a worktree is at risk, and has to be sent back unchanged when the
 * person forces the deletion.
 */
const agreed = { head: null, files: { 'a.txt': 'mark' } }
const atRisk = { kind: 'at-risk' as const, worktreeId: 'a', agreed, programs: [] }

test('a worktree goes in spite of its work only while that is what the person was told of', async () => {
  const warning = vi.spyOn(toast, 'warning').mockReturnValue('')
  // Read by the fake at each request, so raising it later is as if work had been added in the
  // meantime.
  let count = 1
  const request = vi.fn<(targets: unknown, options: ReclaimOptions) => Promise<ReclaimAnswer>>()
  request.mockImplementation(async (_targets, { force }) => {
    const loss = [{ kind: 'uncommitted' as const, count }]
    return { removed: [], skipped: force ? [] : [{ ...atRisk, worktreePath: '/w/a', loss, liveSessions: 0 }] }
  })
  const forced = () => request.mock.calls.filter(([, { force }]) => force).length
  // Takes the button of the latest toast, so each click agrees to what was told last.
  const deleteAnyway = () => warning.mock.lastCall![0].actions![0]!.onClick()
  await runReclaim([entry('a')], {}, { t, request, onRemoved: () => {}, refresh: () => {} })
  // An agent writes on.
  count = 2
  // The person was told of 1 file, but now there are 2. This click may only lead to a new
  // question.
  void deleteAnyway()
  await vi.waitFor(() => expect(warning.mock.lastCall![0].items![0]!.detail).toContain('2 uncommitted files'))
  // Checked after the new toast has appeared; before that, 0 would hold simply because nothing had
  // run yet.
  expect(forced()).toBe(0)
  // The loss is still the 2 files just told, so this time the forced request goes out.
  void deleteAnyway()
  await vi.waitFor(() => expect(forced()).toBe(1))
  // The agreement is keyed by worktree id.
  expect(request.mock.lastCall![1].agreed).toEqual({ a: atRisk.agreed })
})

test('an update that was pushed and then undone is still on its remote', () => {
  const text = (push: BatchUpdateItem['push']) =>
    batchItemText(t, { status: 'updated', push, rolledBack: true } as BatchUpdateItem)
  // Both were rolled back locally. Only the pushed one has left something on the remote that needs
  // telling.
  expect([text('not-requested'), text('pushed')]).toEqual(['Undone', expect.stringContaining('remote still has')])
})

test.each<[reason: BatchUpdateItem['reason'], push: BatchUpdateItem['push'], text: string]>([
  ['up-to-date', 'not-requested', 'Up to date'],
  ['up-to-date', 'published', 'Has everything from main. It was published.'],
  ['up-to-date', 'push-rejected', 'Has everything from main. The hook failed.'],
  [null, 'push-rejected', 'Has everything from main. The hook failed.'],
])('an update tells what became of its push (%s, %s)', (reason, push, text) => {
  // A row without a reason stands for a branch that was really updated. The last two rows expect
  // the same text, so a failed push is told either way.
  const status = reason ? 'skipped' : 'updated'
  const message = push === 'push-rejected' ? 'The hook failed.' : null
  expect(batchItemText(t, { status, reason, push, message, base: 'main' } as BatchUpdateItem)).toBe(text)
})

test('only what the person chose and what loses work or agents can be forced, and once', () => {
  // Three cases: a chosen worktree with changes and an agent, one at a path that wasn't chosen,
  // and a chosen one that is locked.
  const skips: ReclaimSkip[] = [
    { ...atRisk, worktreePath: '/w/a', loss: [{ kind: 'uncommitted', count: 2 }], liveSessions: 1 },
    { ...atRisk, worktreePath: '/elsewhere', loss: [], liveSessions: 1 },
    { worktreePath: '/w/b', kind: 'locked', reason: 'on a stick', orvaneTask: false },
  ]
  const told = reclaimSkipToast(t, skips, [entry('a'), entry('b')], false)
  expect(told).toMatchObject({ variant: 'warning', title: '3 worktrees were kept' })
  // `/elsewhere` isn't among the entries and `/w/b` is locked rather than at risk, so neither can
  // be forced.
  expect(told.forceable.map(({ path }) => path)).toEqual(['/w/a'])
  expect(told.message).toBe('Deleting them anyway loses this work. It also ends what runs there.')
  expect(told.items?.map(({ detail }) => detail)).toEqual([
    expect.stringMatching(/2 .*and 1 agent at work$/),
    '1 agent at work',
    'Locked: on a stick',
  ])
  // With true as the last argument nothing is offered again, so forcing can't go round in circles.
  const forced = reclaimSkipToast(t, skips, [entry('a')], true)
  expect([forced.forceable, forced.message]).toEqual([[], undefined])
})

test('whoever cancels a clean-up is told of what was reached until then', async () => {
  const seen: (number | undefined)[] = []
  let cancel = () => {}
  const request = async (targets: ReclaimTarget[]): Promise<ReclaimAnswer> => {
    // Two reports, 0 and 8, have come in by the second request, so the cancelling falls in the
    // middle of that step.
    if (seen.length === 2) cancel()
    return { removed: [], skipped: targets.map(({ worktreePath }) => ({ worktreePath, kind: 'main-worktree' })) }
  }
  const reclaim = inSteps(request, (progress) => {
    seen.push(progress?.done)
    // The last report is undefined and has no `cancel` to keep.
    if (progress) cancel = progress.cancel
  })
  const targets = Array.from({ length: 40 }, (_, at) => ({ repoId: 'r', worktreePath: String(at) }))
  const { skipped } = await reclaim(targets, {})
  // Cancelling reports 8 once more, and the step under way still finishes. The answers for 8 + 8 =
  // 16 targets are returned, and the other 24 of the 40 are never sent.
  expect([seen, skipped.length]).toEqual([[0, 8, 8, undefined], 16])
})
