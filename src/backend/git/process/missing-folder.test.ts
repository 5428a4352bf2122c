/*
 * Removes a linked worktree at awkward moments and checks that the library reports it as gone and
 * keeps nothing about it. One test deletes the folder from inside a running git command, with and
 * without a helper process, then asks again through git and the providers. The other closes the
 * worktree while a lookup is still pending.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { installScopeLogger } from '#backend/foundation/logging/log-scope.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createReadStarter } from './reads/read-starter.ts'

test.each([{ helped: false }, { helped: true }])(
  'a worktree that is removed during a read is told as gone, and forgotten (through a helper: $helped)',
  async ({ helped }) => {
    using repo = await createRepository()
    const linked = await repo.addWorktree('linked')
    const reads = createReadStarter()
    // Each poll counts as a direct read, and the eleventh launches the helper; later ones get
    // undefined until it is ready.
    await vi.waitFor(() => expect(reads.run('true', [], {})).toBeDefined(), { interval: 5 })
    const missing: string[] = []
    using t = createTestLibrary({
      reads: helped ? reads : undefined,
      onMissingFolder: (path) => missing.push(path),
    })
    onTestFinished(installScopeLogger(t.logger, 'info'))
    const { refs, config, branches } = t.provider
    expect(await refs.getRefs(linked)).toHaveLength(2)
    writeFiles(linked, { 'README.md': 'Changed' })

    const gone = { exitCode: 'ENOENT', message: `The folder '${linked}' does not exist` }
    // Git runs this command in place of its own diff, so the folder vanishes while git is at work.
    const removal = ['-c', `diff.external=rm -r '${linked}'; false`]
    await expect(t.git.run({ cwd: linked, configs: removal }, 'diff')).rejects.toMatchObject(gone)
    t.library.close(linked)
    await expect(t.git.run({ cwd: linked }, 'status')).rejects.toMatchObject(gone)
    expect(missing).toEqual([linked, linked])

    await expect(refs.getRefs(linked)).rejects.toMatchObject(gone)
    await expect(branches.getBranch(linked)).rejects.toMatchObject(gone)
    expect(await config.getCurrentUser(linked)).toBeUndefined()
    expect([t.cache.isRegistered(linked), t.cache.gitDir.has(linked)]).toEqual([false, false])
    expect(t.lines.filter(({ level }) => level === 'warn' || level === 'error')).toEqual([])
  },
)

test('a worktree that is closed while its git directory is looked up stays closed', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const linked = await repo.addWorktree('linked')
  // Not awaited yet, so that the close lands before the answer, which must not be cached
  // afterwards.
  const lookup = t.provider.config.getGitDir(linked)
  t.library.close(linked)
  await lookup
  expect(t.cache.gitDir.has(linked)).toBe(false)
})
