/*
 * Checks on real folders that a worktree's removal copes with missing permissions. Both tests act
 * as an ordinary user, because root would pass over the permission bits.
 */
import { chmodSync, chownSync, existsSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { asOrdinaryUser, stranger } from './testing/ordinary-user.ts'
import { removeWorktreeFolder } from './worktree-folder.ts'

test.skipIf(process.platform === 'win32')('read-only folders go with their worktree', async () => {
  using folder = temporaryFolder({ 'worktree/modules/inner/file': '' })
  const [worktree, modules, inner] = ['worktree', 'worktree/modules', 'worktree/modules/inner'].map((name) =>
    join(folder.path, name),
  )
  // Done while still root, and for the parent too, since deleting `worktree` writes to the folder
  // that holds it.
  if (process.getuid!() === 0) for (const path of [folder.path, worktree, modules, inner]) chownSync(path!, stranger, 0)
  for (const path of [inner, modules]) chmodSync(path!, 0o555)

  // Disposed before `folder`, as `using` goes in reverse, so root is back when the temporary
  // folder is cleaned up.
  using _user = asOrdinaryUser()
  expect(await removeWorktreeFolder('', worktree!, { gitConfirmedOwnership: true })).toBe(true)
  expect(existsSync(worktree!)).toBe(false)
})

test.runIf(process.getuid?.() === 0)(
  'what another program holds is left after few tries, and the next one takes it',
  async () => {
    using folder = temporaryFolder({ 'worktree/modules/own': '' })
    const worktree = join(folder.path, 'worktree')
    const inner = join(worktree, 'modules/inner')
    for (const path of [folder.path, worktree, join(worktree, 'modules')]) chownSync(path, stranger, 0)
    // Made after the `chownSync` loop, so `inner` and `held` stay root's.
    mkdirSync(join(inner, 'held'), { recursive: true })
    // There, people can only delete what is their own.
    chmodSync(inner, 0o1777)
    // Waits on `setTimeout` end without real time passing.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }).setTimerTickMode('nextTimerAsync')
    onTestFinished(() => void vi.useRealTimers())
    const remove = async (gitConfirmedOwnership: boolean) => {
      using _user = asOrdinaryUser()
      return await removeWorktreeFolder(join(folder.path, '.git'), worktree, { gitConfirmedOwnership })
    }

    await expect(remove(true)).rejects.toThrow(`could not delete ${worktree}`)
    rmSync(inner, { recursive: true })
    // `false` suffices here because the failed try left a `.git` pointer into `worktrees`, which
    // `findAdminEntry` accepts although that entry doesn't exist.
    expect([await remove(false), existsSync(worktree)]).toEqual([true, false])
  },
)
