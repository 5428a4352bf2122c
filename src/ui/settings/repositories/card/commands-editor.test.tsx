import { useQuery } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RepoCommand, RepoCommandEdit } from '#common/repositories/commands.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { repoCommandsQuery } from '../run-commands.ts'
import { CommandsEditor, useCommandsDraft } from './commands-editor.tsx'

function Editor() {
  const { data } = useQuery(repoCommandsQuery(useBackendClient(), 'shop'))
  return data && <Loaded saved={data} />
}
const Loaded = ({ saved }: { saved: readonly RepoCommand[] }) => (
  <CommandsEditor draft={useCommandsDraft('shop', saved, undefined)} />
)

test('what is typed while the commands are being saved stays, and is saved the next time', async () => {
  let stored: RepoCommand[] = [{ id: 'dev', name: 'Dev', command: 'npm run dev', trigger: 'manual' }]
  const saving = Promise.withResolvers<void>()
  const editRepoCommands = vi.fn<(repoId: string, edits: RepoCommandEdit[]) => Promise<RepoCommand[]>>()
  editRepoCommands.mockImplementation(async (_, edits) => {
    await saving.promise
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
  const lines = page.getByRole('textbox', { name: 'Command line' })
  const save = page.getByRole('button', { name: 'Save commands' })
  await page.getByRole('button', { name: 'New command…' }).click()
  await lines.nth(1).fill('npm test')
  await save.click()
  await lines.nth(1).click()
  await userEvent.keyboard('{End} -- --watch')
  saving.resolve()
  await expect.element(save).not.toHaveAttribute('aria-busy', 'true')
  await userEvent.keyboard(' src')
  await expect.element(lines.nth(1)).toHaveValue('npm test -- --watch src')
  await save.click()
  await expect.element(save).not.toBeInTheDocument()
  expect(stored.map(({ command }) => command)).toEqual(['npm run dev', 'npm test -- --watch src'])
})
