import { chmodSync, chownSync, existsSync, readdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { removeJunctions, removeWorktreeFolder } from './worktree-folder.ts'

const stranger = 65534

/** Nothing is read-only for root. */
function asOrdinaryUser(): Disposable {
  if (process.getuid!() !== 0) return { [Symbol.dispose]() {} }
  process.seteuid!(stranger)
  return { [Symbol.dispose]: () => process.seteuid!(0) }
}

test.skipIf(process.platform === 'win32')('read-only folders go with their worktree', async () => {
  using folder = temporaryFolder({ 'worktree/modules/inner/file': '' })
  const [worktree, modules, inner] = ['worktree', 'worktree/modules', 'worktree/modules/inner'].map((name) =>
    join(folder.path, name),
  )
  if (process.getuid!() === 0) for (const path of [folder.path, worktree, modules, inner]) chownSync(path!, stranger, 0)
  for (const path of [inner, modules]) chmodSync(path!, 0o555)

  using _user = asOrdinaryUser()
  expect(await removeWorktreeFolder('', worktree!, { gitConfirmedOwnership: true })).toBe(true)
  expect(existsSync(worktree!)).toBe(false)
})

test('what the junctions of a worktree lead to outlives them', async () => {
  using folder = temporaryFolder({ 'library/index.js': '', 'worktree/node_modules/own/index.js': '' })
  const [library, worktree] = [join(folder.path, 'library'), join(folder.path, 'worktree')]
  const modules = join(worktree, 'node_modules')
  symlinkSync(library, join(modules, 'library'), 'junction')
  await removeJunctions(worktree)
  expect([readdirSync(modules), readdirSync(library)]).toEqual([['own'], ['index.js']])
})
