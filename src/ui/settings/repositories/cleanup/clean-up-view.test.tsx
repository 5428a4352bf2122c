/*
 * Opens the clean-up view inside the settings layout with a fake client and checks it by roles and
 * texts. The tests cover the drawing of a long list in steps, a second try after a failed read,
 * the names listed before a deletion and what is said while worktrees are unchecked. Two of them
 * use an inspection whose promise never settles, which freezes the entries as they were given.
 * Many records are cast, as they hold only some of their fields.
 */
import { expect, test, vi } from 'vitest'
import type { BranchInventoryEntry, LandedCheck } from '#common/git/branch-inventory.ts'
import type { WorktreeInventoryEntry } from '#common/git/worktree-inventory.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { SettingsLayout } from '#ui/settings/frame/settings-layout.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { CleanUpView } from './clean-up-view.tsx'

test('of very many branches, only those that the person gets to are drawn and compared with the base', async () => {
  // A gone upstream is evidence enough, so all 1500 branches are offered before any of them is
  // compared with the base.
  const branches = Array.from(
    { length: 1500 },
    (_, index) =>
      ({
        name: `topic-${index}`,
        kind: 'local',
        sha: `${index}`,
        upstreamGone: true,
        worktreePath: null,
        pullRequest: null,
      }) as BranchInventoryEntry,
  )
  // Counts the comparisons. Since it answers that the work has landed, each compared row also
  // gains a visible badge.
  const checkBranchLanded = vi.fn<() => Promise<LandedCheck>>().mockResolvedValue({ tip: '', landed: true })
  const { screen } = await openTestWindow({
    address: '/settings/repositories',
    pages: {
      settings: SettingsLayout,
      'settings-repositories': () => <CleanUpView title="Clean up" onBack={() => {}} />,
    },
    sections: { './settings-repositories.sections.ts': { default: { sections: [] } } },
    client: {
      app: { getRepos: async () => [{ id: 'r', name: 'shop', path: '/shop', trusted: true } as RepoRecord] },
      git: {
        // Without worktrees, the checkboxes that are counted below belong to branches.
        listWorktreeInventory: async () => ({ entries: [], unreadableRepos: [] }),
        listBranchInventory: async (repoId) => ({ repoId, base: 'main', branches }),
        checkBranchLanded,
      },
    },
  })
  // A locator looks at the page anew each time, so the same `rows` gives 100 first and 200 after
  // scrolling.
  const rows = screen.getByRole('checkbox')
  await expect.poll(() => rows.length).toBe(100)
  // No entry is marked as merged, so this text can come only from the comparison, with `main` as
  // the base of the inventory.
  await expect.poll(() => screen.getByText('Merged into main').length).toBe(100)
  // Getting to the last of the 100 drawn rows is what brings in the next 100.
  rows.last().element().scrollIntoView()
  await expect.poll(() => rows.length).toBe(200)
  // One comparison per drawn row: 200 calls, while the other 1300 branches haven't been asked
  // about.
  await expect.poll(() => checkBranchLanded.mock.calls.length).toBe(200)
})

test('worktrees that could not be read are read again where that is told', async () => {
  // Rejects on every call, not just once, so the error stays until the answer is swapped below,
  // even if the view reads more than once.
  const listWorktreeInventory = vi
    .fn<() => Promise<{ entries: []; unreadableRepos: [] }>>()
    .mockRejectedValue(new Error('The disk sleeps'))
  const { screen } = await openTestWindow({
    address: '/settings/repositories',
    pages: {
      settings: SettingsLayout,
      'settings-repositories': () => <CleanUpView title="Clean up" onBack={() => {}} />,
    },
    sections: { './settings-repositories.sections.ts': { default: { sections: [] } } },
    client: { app: { getRepos: async () => [] }, git: { listWorktreeInventory } },
  })
  await expect.element(screen.getByRole('alert')).toHaveTextContent('The disk sleeps')
  // The failed read must not take the frame of the view with it: the title stands next to the
  // alert.
  await expect.element(screen.getByRole('heading', { name: 'Clean up' })).toBeVisible()
  // Has to come before the click, or the second try would fail like the first.
  listWorktreeInventory.mockResolvedValue({ entries: [], unreadableRepos: [] })
  await screen.getByRole('button', { name: 'Try again' }).click()
  await expect.element(screen.getByRole('alert')).not.toBeInTheDocument()
  await expect.element(screen.getByRole('status').first()).toBeVisible()
})

test('before anything is deleted, all that was chosen is named, and nothing made by hand is chosen as safe', async () => {
  // A guard with nothing to lose: no uncommitted files and no commits ahead. Each worktree below
  // departs from it only in its lock or in `madeByHand`.
  const guard = { isMainWorktree: false, otherTasks: [], uncommittedFiles: 0, unpushed: { kind: 'counts', aheadBy: 0 } }
  // `lock` sets the activity as well as the guard, and whatever else is given goes into the guard.
  // `worktree('mine', { madeByHand: true })` thus counts as finished and has no lock, but carries
  // the mark.
  const worktree = (branch: string, { lock = null, ...more }: { lock?: object | null; madeByHand?: true } = {}) => ({
    worktreeId: branch,
    repoId: 'r',
    repoName: 'shop',
    path: `/${branch}`,
    branch,
    activity: lock ? 'in-task' : 'finished',
    liveSessions: 0,
    taskIds: [],
    pullRequests: [],
    evidence: [],
    baseCheck: null,
    upstream: null,
    inspectedAt: '2026-01-01T00:00:00Z',
    guard: { ...guard, worktreeId: branch, worktreePath: `/${branch}`, branch, lock, ...more },
  })
  // Locked by a task, so it isn't chosen as safe, though a person can still pick it.
  const held = worktree('held', { lock: { kind: 'task', reason: null, task: null } })
  const entries = [worktree('done'), worktree('mine', { madeByHand: true }), held]
  // The gone upstream is its only evidence, since the comparison below answers that it hasn't
  // landed.
  const stale = { name: 'old', kind: 'local', sha: '1', upstreamGone: true, worktreePath: null, pullRequest: null }
  const { screen } = await openTestWindow({
    address: '/settings/repositories',
    pages: {
      settings: SettingsLayout,
      'settings-repositories': () => <CleanUpView title="Clean up" onBack={() => {}} />,
    },
    sections: { './settings-repositories.sections.ts': { default: { sections: [] } } },
    client: {
      app: { getRepos: async () => [{ id: 'r', name: 'shop', path: '/shop', trusted: true } as RepoRecord] },
      git: {
        listWorktreeInventory: async () => ({
          entries: entries as unknown as WorktreeInventoryEntry[],
          unreadableRepos: [],
        }),
        listBranchInventory: async (repoId) => ({
          repoId,
          base: 'main',
          branches: [stale as unknown as BranchInventoryEntry],
        }),
        // Never settles, so the entries keep the state given above for the whole test.
        inspectWorktreeInventory: () => new Promise(() => {}),
        checkBranchLanded: async () => ({ tip: '', landed: false }),
      },
    },
  })
  // Picked before the filter is set, to show that these choices outlast both the filter and the
  // choosing of all safe ones.
  for (const name of ['held', 'old']) await screen.getByRole('checkbox', { name: `Select ${name}` }).click()
  await screen.getByRole('radio', { name: 'Safe to delete' }).click()
  await screen.getByRole('button', { name: 'Select all that are safe' }).click()
  // Without `exact`, the name would also match other buttons that contain the word.
  await screen.getByRole('button', { name: 'Delete', exact: true }).click()
  const items = screen.getByRole('alertdialog').getByRole('listitem')
  // `mine` is missing because it was made by hand. `held` comes with its note, and `textContent`
  // joins the two without a space. The branch `old` follows the worktrees.
  await expect.poll(() => items.all().map((item) => item.element().textContent)).toEqual(['heldIn use', 'done', 'old'])
})

test('nothing is said of worktrees that are not checked yet', async () => {
  // As an entry is before its inspection: `inspectedAt` is null and the unpushed commits are
  // unavailable, though its activity already says finished.
  const entry = {
    worktreeId: 'w',
    repoId: 'r',
    repoName: 'shop',
    path: '/shop-fix',
    branch: 'fix',
    activity: 'finished',
    liveSessions: 0,
    lastActivityAt: null,
    idleDays: null,
    upstream: null,
    evidence: [],
    taskIds: [],
    pullRequests: [],
    baseCheck: null,
    inspectedAt: null,
    guard: { worktreeId: 'w', isMainWorktree: false, lock: null, unpushed: { kind: 'unavailable' }, otherTasks: [] },
  } as unknown as WorktreeInventoryEntry
  const { screen } = await openTestWindow({
    address: '/settings/repositories',
    pages: {
      settings: SettingsLayout,
      'settings-repositories': () => <CleanUpView title="Clean up" onBack={() => {}} />,
    },
    sections: { './settings-repositories.sections.ts': { default: { sections: [] } } },
    client: {
      app: { getRepos: async () => [] },
      git: {
        listWorktreeInventory: async () => ({ entries: [entry], unreadableRepos: [] }),
        // Keeps the inspection going for good, so the entry can't become checked while the test
        // looks.
        inspectWorktreeInventory: () => new Promise(() => {}),
      },
    },
  })
  await screen.getByRole('radio', { name: 'Safe to delete' }).click()
  // The notice is expected in two places at once, so that the empty safe list isn't taken for a
  // result.
  await expect.poll(() => screen.getByText('Not all worktrees are checked yet.').length).toBe(2)
})
