import { expect, test, vi } from 'vitest'
import type { BranchInventoryEntry, LandedCheck } from '#common/git/branch-inventory.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { SettingsLayout } from '#ui/settings/frame/settings-layout.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { CleanUpView } from './clean-up-view.tsx'

test('of very many branches, only those that the person gets to are drawn and compared with the base', async () => {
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
        listWorktreeInventory: async () => ({ entries: [], unreadableRepos: [] }),
        listBranchInventory: async (repoId) => ({ repoId, base: 'main', branches }),
        checkBranchLanded,
      },
    },
  })
  const rows = screen.getByRole('checkbox')
  await expect.poll(() => rows.length).toBe(100)
  await expect.poll(() => screen.getByText('Merged into main').length).toBe(100)
  rows.last().element().scrollIntoView()
  await expect.poll(() => rows.length).toBe(200)
  await expect.poll(() => checkBranchLanded.mock.calls.length).toBe(200)
})
