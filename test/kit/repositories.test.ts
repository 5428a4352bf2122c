/*
 * Tries the repository kit against real git: branches, a remote shared with a second clone,
 * worktrees, the passing of arguments, and the removal of all folders at the end.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { cloneRepository, createRepository } from './repositories.ts'

test('branches, worktrees and remotes are real, and all are gone with the repository', async () => {
  const places: string[] = []
  // The block ends the `using` scopes before the last check, which needs the folders to be gone
  // already.
  {
    using repository = await createRepository({ 'src/a.txt': 'a\n' })
    await repository.addBranch('feature/b', { 'src/b.txt': 'b\n' })
    expect(await repository.git('diff', '--name-only', 'main', 'feature/b')).toBe('src/b.txt')
    expect(await repository.git('branch', '--show-current')).toBe('main')

    const remote = await repository.addRemote()
    using colleague = await cloneRepository(remote)
    const theirs = await colleague.commit({ 'src/a.txt': 'changed\n' })
    await colleague.git('push', '--quiet')
    await repository.git('fetch', '--quiet')
    // The fetch moves only the remote-tracking branch, so the colleague's commit shows at the
    // upstream and not on `main` itself.
    expect(await repository.git('rev-parse', 'main@{upstream}')).toBe(theirs)

    const worktree = await repository.addWorktree('feature/b')
    expect(existsSync(join(worktree, 'src/b.txt'))).toBe(true)
    expect(await repository.git('worktree', 'list', '--porcelain')).toContain(worktree)
    places.push(repository.path, worktree, remote, colleague.path)
  }
  expect(places.filter(existsSync)).toEqual([])
})

test('git gets each argument as it is, many may run at once, and a failure says why', async () => {
  using repository = await createRepository()
  const words = ["it's", 'a "b" $HOME `c`', 'two\nlines', 'é \\', '']
  // The alias runs in a shell, to which git hands the word as an argument. The bar marks its end,
  // so even the empty word gives `|`.
  const echo = (word: string) => repository.git('-c', 'alias.say=!printf "%s|"', 'say', word)
  expect(await Promise.all(words.map(echo))).toEqual(words.map((word) => `${word}|`))
  await expect(repository.git('switch', 'nowhere')).rejects.toThrow('invalid reference: nowhere')
})
