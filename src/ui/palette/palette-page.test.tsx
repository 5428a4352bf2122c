import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { TranscriptSearchPage } from '#common/transcript-search/records.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { jumpRequests, type JumpRequest } from '#ui/session/transcript/stream/jump-requests.ts'
import voiceSections from '#ui/settings/voice/settings-voice.sections.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import GoToPalette from './go-to-palette.flow.tsx'

const anchor = { kind: 'acp', logId: 'log', rowId: 7, seq: 7 } as const
const found: TranscriptSearchPage = {
  status: 'ok',
  sessions: [
    {
      sessionId: 'chat',
      taskId: null,
      adapterId: 'one',
      hitCount: 1,
      hits: [{ role: 'user', snippet: 'Where is the \u0001zebra\u0002?', at: null, anchor }],
    },
  ],
  nextCursor: null,
  progress: { available: true, activated: true, backfill: { running: false, sessionsDone: 1, sessionsTotal: 1 } },
}

const attic: ConnectionConfig = { id: 'c1', name: 'Attic', type: 'ssh', sshHost: 'attic.example' }

async function openPalette(typed: string, app: object = {}) {
  const disconnect = vi.fn<() => Promise<void>>().mockResolvedValue(undefined)
  const close = vi.fn<() => void>()
  await openTestWindow({
    pages: {
      dashboard: () => <GoToPalette mode="tasks" typed={typed} onClose={close} />,
      'settings-voice': () => 'Voice',
    },
    sections: { './settings-voice.sections.ts': { default: voiceSections } },
    client: {
      agent: {
        listSessions: async () => [],
        transcriptSearchOpened: async () => found.progress,
        transcriptSearchStatus: async () => found.progress,
        searchTranscripts: async () => found,
      },
      app: { listTasks: async () => [], ...app },
    },
    native: {
      bindingKind: 'remote',
      remote: {
        getState: async () => ({ phase: 'connected', config: attic, rtt: 1 }),
        onStateChanged: () => () => {},
        listSwitchTargets: async () => [{ id: 'c2', name: 'Laboratory', type: 'ssh', focusWindowId: null }],
        disconnect,
      },
    },
  })
  return { close, disconnect }
}

test('the machines are listed before anything is typed, and the window goes to the one that is chosen', async () => {
  const { close, disconnect } = await openPalette('')
  const machines = page.getByRole('group', { name: 'Machines' })
  await expect.element(machines.getByRole('option', { name: 'Attic' })).toHaveTextContent(/Connected/)
  await expect.element(machines.getByRole('option', { name: 'Laboratory' })).toBeVisible()
  await page.screenshot({ path: '../../../.cache/screenshots/palette-machines.png' })
  await machines.getByRole('option', { name: 'This computer' }).click()
  expect(close).toHaveBeenCalledOnce()
  await expect.poll(() => disconnect.mock.calls.length).toBe(1)
})

test('a page of the settings is found by what stands on it', async () => {
  await openPalette('microphone')
  await expect.element(page.getByRole('option', { name: 'Voice' })).toBeVisible()
})

test('a repository that is added is named so that it is told from its namesake', async () => {
  const [known, added] = ['/old/shop', '/new/shop'].map((path) => ({ id: path, path, name: 'shop', customName: null }))
  const succeeded = vi.spyOn(toast, 'success')
  await openPalette(added!.path, {
    getRepos: async () => [known],
    locateFile: async () => ({ path: added!.path, kind: 'directory' }),
    addLocationByPath: async () => ({ kind: 'repo', repo: added }),
  })
  await page.getByRole('option', { name: 'Add shop to Orvane' }).click()
  await expect.poll(() => succeeded.mock.calls).toEqual([[{ title: 'Added new/shop' }]])
})

test('words that were found in a chat are shown where they stand in it', async () => {
  await openPalette('zebra')
  await page.getByRole('option', { name: 'Search conversations' }).click()
  await page.getByRole('option', { name: 'Where is the zebra?' }).click()
  const asked: [string, JumpRequest][] = []
  jumpRequests.answer((...request) => asked.push(request) > 0)()
  expect(asked).toEqual([['chat', { anchor, query: 'zebra' }]])
})
