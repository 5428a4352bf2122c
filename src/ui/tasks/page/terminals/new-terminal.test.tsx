import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { takeEarlyWords } from '#ui/session/composer/early-words.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useNewTerminal } from './use-new-terminal.tsx'

const folder = { kind: 'folder', id: 'f', resourceId: 'f', name: 'Plans', path: '/plans', onDisk: true }
/**
 * One live folder gives the hook exactly one place, so a press opens a terminal directly and no
 * menu has to be rendered.
 */
const resources = [{ ...folder, bindingState: 'live' }] as TaskResourceRecord[]

test('keys that are meant for a new terminal open no second one, and go into no other', async () => {
  // Left pending until the test resolves it, which keeps the hook in its opening state while keys
  // are typed.
  const opened = Promise.withResolvers<{ terminalId: string }>()
  const start = vi.fn<() => Promise<{ terminalId: string }>>(() => opened.promise)
  const onStarted = vi.fn<(terminalId: string) => void>()
  function Rail() {
    const { request } = useNewTerminal('t', undefined, onStarted)
    return (
      <>
        <button type="button" onClick={({ currentTarget }) => request(currentTarget)}>
          New terminal
        </button>
        <textarea aria-label="Terminal" />
      </>
    )
  }
  await openTestWindow({
    pages: { dashboard: Rail },
    client: {
      app: { listTaskResources: async () => resources, getRepos: async () => [], listTasks: async () => [] } as never,
      terminal: { start, list: async () => [] } as never,
    },
  })
  const button = page.getByRole('button', { name: 'New terminal' })
  // The place has to be read first.
  await vi.waitFor(async () => {
    // Until the resources are read a press finds no place and starts nothing, so retrying is
    // harmless. Once they are there, the first click of the pair starts a terminal and the second
    // is swallowed by the opening flag.
    await button.dblClick()
    expect(start).toHaveBeenCalled()
  })
  // The button still has the focus, so Enter presses it again; the flag must ignore that press
  // while the key is kept as a word.
  await userEvent.keyboard('ls{Enter}')
  opened.resolve({ terminalId: 'one' })
  await vi.waitFor(() => expect(onStarted).toHaveBeenCalledWith('one'))
  // The terminal has been reported but nothing has taken the focus yet, so this Enter is held too.
  // That makes "ls", Enter, Enter, read back below as one text under the new terminal's id.
  await userEvent.keyboard('{Enter}')
  expect(start).toHaveBeenCalledTimes(1)
  expect(takeEarlyWords('one')).toBe('ls\n\n')

  // Whoever has gone back to another terminal by then isn't taken away from it.
  const late = Promise.withResolvers<{ terminalId: string }>()
  start.mockReturnValueOnce(late.promise)
  const other = page.getByRole('textbox', { name: 'Terminal' })
  // Pressing into the text field ends the first opening; without it the next click on the button
  // would be ignored.
  await other.click()
  await button.click()
  await vi.waitFor(() => expect(start).toHaveBeenCalledTimes(2))
  await other.click()
  late.resolve({ terminalId: 'late' })
  await vi.waitFor(async () => {
    // Clicks do nothing until the late start has settled and cleared the flag, hence the retry.
    // The third start falls back to the first promise, already resolved with "one".
    await button.click()
    expect(start).toHaveBeenCalledTimes(3)
  })
  // "late" is missing because the focus was in the text field when it arrived; the second "one"
  // comes from the third start.
  await vi.waitFor(() => expect(onStarted.mock.calls).toEqual([['one'], ['one']]))
})

test.each(['command', 'terminal'])(
  'a %s in a repository that is not trusted shows once the person trusts it',
  async (kind) => {
    const refusal = new CodedError('REPO_UNTRUSTED', 'No trust', { data: { locations: [{ kind: 'repo', id: 'r' }] } })
    // The same mock serves as both client calls, so the assertions hold for either kind: the first
    // call is refused, later ones succeed.
    const start = vi
      .fn<(request: unknown) => Promise<{ terminalId: string }>>()
      .mockRejectedValueOnce(refusal)
      .mockResolvedValue({ terminalId: 'one' })
    const trustLocations = vi.fn<(locations: unknown) => Promise<void>>(async () => {})
    const onStarted = vi.fn<(terminalId: string) => void>()
    const command = { repoId: 'r', worktreePath: '/r', commandId: 'c' }
    const request = kind === 'command' ? command : { repoId: 'r', worktreeId: 'w' }
    function Rail() {
      const { openIn, run } = useNewTerminal('t', undefined, onStarted)
      return (
        <button type="button" onClick={() => (kind === 'command' ? run(command) : openIn('w', 'r'))}>
          Begin
        </button>
      )
    }
    await openTestWindow({
      pages: { dashboard: Rail },
      client: {
        app: {
          listTaskResources: async () => [],
          getRepos: async () => [],
          listTasks: async () => [],
          runRepoCommand: start,
          trustLocations,
        } as never,
        terminal: { start, list: async () => [] } as never,
      },
    })
    await page.getByRole('button', { name: 'Begin' }).click()
    await page.getByRole('button', { name: 'Trust and try again' }).click()
    await vi.waitFor(() => expect(onStarted).toHaveBeenCalledWith('one'))
    expect(trustLocations).toHaveBeenCalledOnce()
    // The retry has to repeat the whole request, with the task id the hook adds: for a terminal
    // that is repoId "r", worktreeId "w" and taskId "t".
    expect(start).toHaveBeenLastCalledWith({ ...request, taskId: 't' })
  },
)
