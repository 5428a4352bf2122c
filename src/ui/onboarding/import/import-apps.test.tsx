import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { ImportRequest, ImportRun, ImportWorkspace } from '#common/onboarding/import.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { openImportAppsDialog } from './import-apps-request.ts'
import importAppsHost from './import-apps.host.tsx'
import { ImportRunPanel } from './import-run-panel.tsx'

const workspace = (key: string, repoRoot: string, more: Partial<ImportWorkspace> = {}): ImportWorkspace => ({
  key,
  repoRoot,
  repoName: 'shop',
  worktreePath: `/trees/${key}`,
  branch: null,
  title: `Work ${key}`,
  notes: null,
  mergeTarget: null,
  sessions: [{ adapterId: null, sessionId: 's', title: null, resumable: false }],
  lastActiveAt: null,
  status: 'ready',
  ...more,
})

test('an app that is still open can be closed and tried again, and repositories of one name are told apart', async () => {
  const listImportWorkspaces = vi
    .fn<() => Promise<ImportWorkspace[]>>()
    .mockRejectedValueOnce(new Error('The app is still using its data. Close it, then retry.'))
    .mockResolvedValue([
      workspace('1', '/ada/shop'),
      workspace('2', '/bob/shop'),
      workspace('3', '/ada/shop'),
      workspace('4', '/eve/shop', { status: 'archived' }),
    ])
  const startImportRun = vi
    .fn<(request: ImportRequest) => Promise<ImportRun>>()
    .mockRejectedValue(new Error('The disk is full'))
  await openTestWindow({
    hosts: [importAppsHost],
    client: {
      app: {
        listImportSources: async () => [{ id: 'orca', label: 'Orca' }],
        countImportable: () => Promise.reject(new Error('In use')),
        listImportWorkspaces,
        startImportRun,
        track: async () => {},
      },
      agent: { listAdapters: async () => [] },
    },
  })
  openImportAppsDialog()
  await expect.element(page.getByText('The app is still using its data. Close it, then retry.')).toBeVisible()
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByRole('checkbox', { name: 'Select all workspaces of ada/shop' }).click()
  await expect.element(page.getByRole('region', { name: 'bob/shop' })).toBeVisible()
  expect(page.getByRole('region', { name: 'shop' }).all()).toHaveLength(2)
  await page.getByRole('button', { name: 'Import 2 workspaces' }).click()
  await expect.element(page.getByText('The import could not be started')).toBeVisible()
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  const sources = [{ sourceId: 'orca', workspaceKeys: ['1', '3'], automationKeys: [] }]
  expect(startImportRun.mock.calls[0]![0]).toEqual({ origin: 'dialog', sources })
})

test('what failed is named with its reason, and tried again by itself', async () => {
  const retryImportItem = vi.fn<() => Promise<void>>().mockResolvedValue()
  const failure = { sourceId: 'orca', kind: 'workspace', key: 'k', title: 'Cart', message: 'The disk is full' } as const
  const run: ImportRun = {
    id: 'run',
    seq: 4,
    state: 'finished',
    stopRequested: false,
    apps: [],
    failures: [failure],
    skipped: 1,
    tasksCreated: 2,
    chatsResumed: 0,
    automationsAdded: 0,
    done: 4,
    total: 4,
    startedAt: 1,
    finishedAt: 2,
  }
  await openTestWindow({
    pages: { dashboard: () => <ImportRunPanel run={run} /> },
    client: { app: { retryImportItem } },
  })
  await expect.element(page.getByText('2 tasks made and 1 skipped, as it is gone or a task already')).toBeVisible()
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  await page.getByRole('button', { name: 'Try Cart again' }).click()
  expect(retryImportItem).toHaveBeenCalledWith('run', 'orca', 'workspace', 'k')
})
