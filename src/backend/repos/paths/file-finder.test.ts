import { lstatSync, mkdirSync, realpathSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createFileFinder, type SearchedPlace } from './file-finder.ts'

const place = (root: string): SearchedPlace => ({ id: root, kind: 'worktree', root, ignoreConfig: {} })
const empty = (...names: string[]) => Object.fromEntries(names.map((name) => [name, '']))

test('each opening finds in every worktree what git lists there and still lies on the disk', async () => {
  using folder = temporaryFolder()
  using repository = await createRepository()
  const { path } = repository
  const git = (...args: string[]) => repository.git(...args)
  writeFiles(path, {
    ...empty('f1', 'docs/guide/f2', 'docs/f3', 'src/fé', 'swap/f4', 'modules/f5', 'out/f6'),
    '.gitignore': 'modules/\n*.log\n',
  })
  await git('add', '--all')
  await git('add', '--force', 'modules/f5')
  await git('commit', '--quiet', '--message', 'Files')
  const linked = join(folder.path, 'linked')
  await git('worktree', 'add', '--quiet', '-b', 'other', linked)
  const finder = createFileFinder({ maxPaths: 10_000 })

  const listed = async (root: string) => {
    const names = (await git('-C', root, 'ls-files', '-z', '--cached', '--others', '--exclude-standard')).split('\0')
    // Git also names what has gone, and what now lies behind a link.
    const there = names.map((name) => {
      const path = join(root, name)
      const stats = lstatSync(path, { throwIfNoEntry: false })
      return stats && !stats.isDirectory() && realpathSync(dirname(path)) === dirname(path)
    })
    return names.filter((name, at) => there[at] && name.includes('f')).map((name) => join(root, name))
  }
  const steps: (() => unknown)[] = [
    () => {},
    () => writeFiles(linked, empty('f7', 'new/deep/f8', 'docs/guide/f9', 'docs/f.log', 'modules/f10', 'modules/x/f11')),
    () => rmSync(join(path, 'docs'), { recursive: true }),
    () => renameSync(join(linked, 'docs'), join(linked, 'papers')),
    () => writeFiles(linked, { '.gitignore': '*.log\nnew/\n' }),
    () => writeFiles(linked, { 'papers/.gitignore': 'f9\n' }),
    () => git('-C', linked, 'rm', '--quiet', '--cached', 'modules/f5', 'out/f6'),
    () => git('-C', linked, 'add', '--force', 'new/deep/f8'),
    () => {
      rmSync(join(path, 'f1'))
      writeFiles(path, empty('f1/f12'))
    },
    () => {
      renameSync(join(path, 'swap'), join(folder.path, 'elsewhere'))
      symlinkSync(join(folder.path, 'elsewhere'), join(path, 'swap'))
    },
    () => {
      mkdirSync(join(path, 'inner'))
      return git('init', '--quiet', 'inner').then(() => writeFiles(path, empty('inner/f13')))
    },
    () => git('-C', linked, 'commit', '--quiet', '--all', '--message', 'More'),
    () => git('-C', linked, 'checkout', '--quiet', '--force', '--detach', 'HEAD~1'),
  ]
  for (const [at, step] of steps.entries()) {
    await step()
    const places = [place(path), place(linked)]
    expect(await finder.prepare(places)).toEqual({ truncated: false, unread: [] })
    const { matches } = await finder.search(places, 'f')
    const files = matches.flatMap(({ kind, absPath }) => (kind === 'file' ? absPath : []))
    expect([at, ...files.sort()]).toEqual([at, ...[...(await listed(path)), ...(await listed(linked))].sort()])
  }
})

test('a file that went after the opening gives its place to the next one', async () => {
  using repository = await createRepository()
  const names = Array.from({ length: 120 }, (_, at) => `file-${String(at).padStart(3, '0')}`)
  writeFiles(repository.path, empty(...names))
  const finder = createFileFinder({ maxPaths: 10_000 })
  const places = [place(repository.path)]
  await finder.prepare(places)
  for (const name of names.slice(0, 50)) rmSync(join(repository.path, name))
  const { matches } = await finder.search(places, 'file')
  expect(matches.map(({ relPath }) => relPath)).toEqual(names.slice(50))
})

test('what finds no room is told, and has room once others are not searched', async () => {
  using one = await createRepository()
  using other = await createRepository()
  for (const { path } of [one, other]) writeFiles(path, empty(...Array.from({ length: 300 }, (_, at) => `file-${at}`)))
  const finder = createFileFinder({ maxPaths: 450 })
  const [first, second] = [place(one.path), place(other.path)]
  // Read together, either might be the one that is cut.
  await finder.prepare([first])
  expect(await finder.prepare([first, second])).toEqual({ truncated: true, unread: [] })
  expect(await finder.prepare([second])).toEqual({ truncated: false, unread: [] })
  expect((await finder.search([second], 'file-299')).matches).toHaveLength(1)
  // Whoever still searches the first one has it read again.
  expect((await finder.search([first], 'file-299')).matches).toHaveLength(1)
})
