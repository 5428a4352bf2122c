/*
 * Sets up one repository with nested, local and global ignore rules, then checks that git's own
 * answers and the filter that works without git give the same result for the same paths.
 */
import { symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'

test('the filter and the lists agree with git', async () => {
  using repo = await createRepository({
    '.gitignore': '*.log\n!keep.log\nbuild/\n/top\n',
    'sub/.gitignore': '!build/\n!again.log\nlocal\n',
  })
  using t = createTestLibrary()
  const ignored = [
    'a.log',
    ':odd.log',
    'build/keep.log',
    'top/deep/a',
    'sub/local',
    'only/b.log',
    'excluded',
    'a.global',
  ]
  const others = ['keep.log', 'sub/again.log', 'sub/build/a', 'sub/top/a', 'local']
  writeFiles(repo.path, Object.fromEntries([...ignored, ...others].map((path) => [path, ''])))
  writeFiles(repo.path, { '.git/info/exclude': 'excluded\n', '.git/mine': '*.global\n' })
  await repo.git('config', 'core.excludesFile', '.git/mine')
  symlinkSync('sub', `${repo.path}/link`)

  // The paths behind the link stand before the ignored ones on purpose: git refuses them, and the
  // paths after them must still be answered.
  const asked = [...others, 'link/a.log', 'link/b.log', ...ignored]
  expect([...(await t.provider.getIgnoredPaths(repo.path, asked))]).toEqual(ignored)
  const filter = t.provider.getIgnoreFilter(repo.path)
  await filter.ready
  expect([...others, ...ignored].filter((path) => filter.isIgnored(path))).toEqual(ignored)
  // `only` is missing although all it holds is ignored, because no rule names the folder itself.
  expect(await t.provider.getIgnoredDirectories(repo.path)).toEqual(['build', 'top'])
})
