/*
 * Checks the index reader, comparison and folder collapsing against git itself, in real
 * repositories of 300 files. Each test changes the repository through git, then holds the module's
 * answer against git's own listing. The index is parsed afresh at each read, so a state to compare
 * with must be read before git changes it.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ancestorsOf } from '#backend/git/paths.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { compareIndexes, parseIndex } from './index-file.ts'
import { byteName } from './place.ts'
import { collapseIndex } from './sparse-index.ts'

/**
 * The remainder by five picks the folder: 296 gives `a/296`, 295 stays at the top. `a-b/` sorts
 * before `a/`, as `-` comes before `/`.
 */
const files = Object.fromEntries(
  Array.from({ length: 300 }, (_, at) => [`${['', 'a/', 'a-b/', 'a/b/', 'ä [x]/'][at % 5]}${at}`, `${at}\n`]),
)

async function openIndex(version: string) {
  const repository = await createRepository(files)
  const git = (...args: string[]) => repository.git(...args)
  await git('update-index', '--index-version', version)
  const place = join(repository.path, '.git/index')
  return { repository, git, place, read: () => parseIndex(readFileSync(place), 20) }
}

// Version 2 lets equal blocks of entries be skipped; version 4 shares paths, so each entry is
// compared.
test.each(['2', '4'])('of two indexes in version %s, those entries differ that git names', async (version) => {
  const { repository, git, read } = await openIndex(version)
  using _ = repository
  const before = read()
  writeFileSync(join(repository.path, 'a/1'), 'edited\n')
  writeFileSync(join(repository.path, 'a/b/new'), 'new\n')
  await git('add', '--all')
  await git('rm', '--quiet', 'a-b/2', '295')
  await git('update-index', '--chmod=+x', 'a/296')
  const named = (await git('diff', '--cached', '--name-only', '--no-renames', '-z')).split('\0').filter(Boolean)
  expect(compareIndexes(before, read()).map(({ path }) => path)).toEqual(named)
  // These are `295`, `a-b/2`, `a/1`, `a/296` and `a/b/new`.
  expect(named).toHaveLength(5)
})

test('an index whose folders are single entries is the one that git would make', async () => {
  const { repository, git, place, read } = await openIndex('2')
  using _ = repository
  writeFileSync(join(repository.path, 'a/b/new'), 'new\n')
  await git('add', '--all')
  await git('rm', '--quiet', 'a-b/2')
  const laidDown = new Set(['a/b/new', 'a-b/2'].flatMap((path) => [...ancestorsOf(path)]))
  const run = async (args: readonly string[]) => byteName(await git(...args))
  const collapsed = await collapseIndex(run, 'HEAD', read(), laidDown)

  const list = () => git('ls-files', '--sparse', '--stage', '-t', '-z')
  await git('config', 'index.sparse', 'true')
  await git('sparse-checkout', 'set', '--cone', ...laidDown)
  // Must be listed before the collapsed index overwrites git's own.
  const expected = await list()
  writeFileSync(place, collapsed!)
  expect(await list()).toBe(expected)
  // Without a folder entry, two full lists would match and prove nothing.
  expect(expected).toContain('ä [x]/\0')
  expect(await git('status', '--porcelain')).toBe('D  a-b/2\nA  a/b/new')
})
