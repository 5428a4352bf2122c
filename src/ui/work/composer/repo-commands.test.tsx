/*
 * Runs `useRepoCommands` in a test window with a fake agent whose first answers are unresolved.
 * Each click stands for a key typed in the open list, and a mocked clock decides which clicks
 * belong to one opening.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { RepoCommandsAnswer } from '#common/agents/capabilities.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { listOpenMs, useRepoCommands } from './repo-commands.ts'

test('commands that an agent could not be asked for are asked for again, once for each list that opens', async () => {
  const unknown = { commands: [], resolved: false }
  const refresh = vi.fn<() => Promise<RepoCommandsAnswer>>().mockResolvedValue(unknown)
  function Commands() {
    const { commands, pending, request } = useRepoCommands('a', '/shop', { onDemand: true })
    return (
      <>
        <button onClick={request}>Type</button>
        <output>{pending ? 'asking' : (commands?.map(({ name }) => name).join() ?? 'unknown')}</output>
      </>
    )
  }
  const agent = { getRepoCommands: async () => unknown, refreshRepoCommands: refresh }
  await openTestWindow({ pages: { dashboard: Commands }, client: { agent } })
  const type = () => page.getByRole('button', { name: 'Type' }).click()
  const shows = (text: string) => expect.element(page.getByRole('status')).toHaveTextContent(text)
  // The clock stands still, so the next two clicks share one demand.
  const now = vi.spyOn(performance, 'now').mockReturnValue(listOpenMs)
  await type()
  await vi.waitFor(() => expect(refresh).toHaveBeenCalledOnce())
  await shows('unknown')
  await type()

  refresh.mockResolvedValue({ commands: [{ name: 'review', description: '' }], resolved: true })
  // Exactly 5000 ms after the first demand is no longer within `listOpenMs`, so this click makes a
  // new one.
  now.mockReturnValue(2 * listOpenMs)
  await type()
  await shows('review')
  // Three clicks, two requests: the second click asked nothing.
  expect(refresh).toHaveBeenCalledTimes(2)
})
