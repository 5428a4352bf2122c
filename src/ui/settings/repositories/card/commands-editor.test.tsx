/*
 * Runs the commands editor in a real browser against a faked backend. The first two tests render
 * it alone through `Editor`, while the last goes through the settings page, to see how a draft
 * fares when a refetch fails. They cover typing during a save, taking back the agents' permission,
 * and keeping an unsaved line.
 */
import { useQuery } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { RepoCommand, RepoCommandEdit } from '#common/repositories/commands.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { SettingsLayout } from '#ui/settings/frame/settings-layout.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { repoCommandsQuery } from '#ui/work/menus/run-commands.ts'
import { CommandsEditor, useCommandsDraft } from './commands-editor.tsx'
import { RepoDetails } from './repo-details.tsx'

/**
 * Renders nothing until the list is there, as the draft takes its first state from it.
 */
function Editor() {
  const { data } = useQuery(repoCommandsQuery(useBackendClient(), 'shop'))
  return data && <Loaded saved={data} />
}
/**
 * A component of its own, so that the draft's hook is first called when there is a list to start
 * from.
 */
const Loaded = ({ saved }: { saved: readonly RepoCommand[] }) => (
  <CommandsEditor draft={useCommandsDraft('shop', saved, undefined)} />
)

test('what is typed while the commands are being saved stays, and is saved the next time', async () => {
  let stored: RepoCommand[] = [{ id: 'dev', name: 'Dev', command: 'npm run dev', trigger: 'manual' }]
  // Holds the save open until the test resolves it, which makes room for typing in between.
  const saving = Promise.withResolvers<void>()
  const editRepoCommands = vi.fn<(repoId: string, edits: RepoCommandEdit[]) => Promise<RepoCommand[]>>()
  editRepoCommands.mockImplementation(async (_, edits) => {
    await saving.promise
    // Applies the edits as a backend would, so that the second save builds on the result of the
    // first.
    for (const edit of edits) {
      if (edit.kind === 'add') stored = [...stored, { id: edit.id ?? 'named-there', ...edit.command }]
      if (edit.kind === 'update') stored = stored.map((one) => (one.id === edit.id ? { ...one, ...edit.patch } : one))
    }
    return stored
  })
  await openTestWindow({
    pages: { dashboard: Editor },
    client: { app: { listRepoCommands: async () => stored, editRepoCommands } },
  })
  // Index 0 is the stored 'Dev' command, so the new line is found at index 1.
  const lines = page.getByRole('textbox', { name: 'Command line' })
  const save = page.getByRole('button', { name: 'Save commands' })
  await page.getByRole('button', { name: 'New command…' }).click()
  await lines.nth(1).fill('npm test')
  await save.click()
  await lines.nth(1).click()
  // Typed while the save is pending, so the request already sent holds only 'npm test'.
  await userEvent.keyboard('{End} -- --watch')
  saving.resolve()
  await expect.element(save).not.toHaveAttribute('aria-busy', 'true')
  // Typed without another click, so it arrives only if the field has kept its focus when the saved
  // list came in.
  await userEvent.keyboard(' src')
  await expect.element(lines.nth(1)).toHaveValue('npm test -- --watch src')
  await save.click()
  // The button is there only while something is unsaved, so its absence shows that the second save
  // took everything.
  await expect.element(save).not.toBeInTheDocument()
  expect(stored.map(({ command }) => command)).toEqual(['npm run dev', 'npm test -- --watch src'])
})

test('what agents may start without asking is seen at the command, and taken back there', async () => {
  const dev = { id: 'dev', name: 'Dev', command: 'npm run dev', trigger: 'manual' }
  const editRepoCommands = vi.fn<(repoId: string, edits: RepoCommandEdit[]) => Promise<RepoCommand[]>>()
  // The answer no longer has the flag, and the editor shows the checkbox only where the flag is
  // defined.
  editRepoCommands.mockResolvedValue([dev])
  await openTestWindow({
    pages: { dashboard: Editor },
    client: { app: { listRepoCommands: async () => [{ ...dev, agentsStartWithoutAsking: true }], editRepoCommands } },
  })
  const leave = page.getByRole('checkbox', { name: 'Agents may start it without asking' })
  await leave.click()
  await page.getByRole('button', { name: 'Save commands' }).click()
  await expect.element(leave).not.toBeInTheDocument()
  // The flag has to be sent as false. Leaving it out of the patch would tell the backend nothing.
  expect(editRepoCommands.mock.calls[0]![1]).toMatchObject([{ id: 'dev', patch: { agentsStartWithoutAsking: false } }])
})

test('a command that is being written outlives a time in which the back end can’t be reached', async () => {
  // The first load gives an empty list, and each later one fails.
  const listRepoCommands = vi.fn<() => Promise<RepoCommand[]>>().mockResolvedValueOnce([])
  listRepoCommands.mockRejectedValue(new Error('The connection is lost.'))
  const { queryClient } = await openTestWindow({
    address: '/settings/repositories',
    pages: {
      settings: SettingsLayout,
      'settings-repositories': () => <RepoDetails repoId="shop" focusCommand={undefined} onBack={() => {}} />,
    },
    sections: { './settings-repositories.sections.ts': { default: { sections: [] } } },
    client: {
      app: {
        listRepoCommands,
        getRepos: async () => [{ id: 'shop', name: 'shop', path: '/shop' } as RepoRecord],
        inspectRepoSource: async () => ({ kind: 'invalid' }) as never,
      },
    },
  })
  await page.getByRole('button', { name: 'New command…' }).click()
  const line = page.getByRole('textbox', { name: 'Command line' })
  await line.fill('npm test')
  // Doesn't throw although the request fails, as `refetchQueries` swallows errors unless told
  // otherwise.
  await queryClient.refetchQueries({ type: 'active' })
  // Makes sure that the failing load has really happened before the typing goes on.
  expect(listRepoCommands).toHaveBeenCalledTimes(2)
  await line.click()
  await userEvent.keyboard('{End} -- --watch')
  await expect.element(line).toHaveValue('npm test -- --watch')
})
