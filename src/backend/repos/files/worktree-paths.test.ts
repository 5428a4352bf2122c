/*
 * Tests which paths `resolveWorktreeFilePath` refuses and what it makes of the others, on a real
 * tree with links in it. Both tables share one folder, which works because resolving changes
 * nothing on the disk.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { resolveWorktreeFilePath, type PathVerb } from './worktree-paths.ts'

const folder = temporaryFolder()
afterAll(() => folder.remove())
const root = join(folder.path, 'tree')
writeFiles(folder.path, { 'tree/src/a.txt': '', 'tree/.git/config': '', 'outside/secret': '' })
/**
 * The links lie in `root`, and their relative targets are resolved from there: `../outside/secret`
 * leads to the neighbour of `tree`.
 */
const links = {
  inside: 'src/a.txt',
  out: '../outside/secret',
  outFolder: '../outside',
  meta: '.git',
  config: '.git/config',
  dangling: 'gone',
  folder: 'src',
}
for (const [name, target] of Object.entries(links)) symlinkSync(target, join(root, name))

// The verb matters as much as the path. `out` is refused for a write, which would follow the link,
// but can be deleted below, as that concerns the link itself. `outFolder/new/file` does not exist,
// so its nearest existing folder decides.
test.each<[string, PathVerb, string]>([
  ['', 'read', 'outside the working tree'],
  ['../outside/secret', 'read', 'Refusing to read outside the working tree: ../outside/secret'],
  [join(root, 'src/a.txt'), 'delete', 'outside the working tree'],
  ['outFolder/secret', 'discard', 'outside the working tree'],
  ['outFolder/new/file', 'write', 'outside the working tree'],
  ['.GIT/config', 'write', "Refusing to write git's own metadata: .GIT/config"],
  ['src/.git/x', 'read', "git's own metadata"],
  ['meta/config', 'write', "git's own metadata"],
  ['config', 'write', "config links into git's own metadata"],
  ['out', 'write', 'out links outside this worktree'],
  ['dangling', 'write', 'dangling links to a file that does not exist'],
  ['folder', 'write', 'folder links to something that is not a file'],
  ['src', 'delete', 'Not a file: src'],
])('"%s" is refused for %s', async (path, verb, message) => {
  await expect(resolveWorktreeFilePath(root, path, verb)).rejects.toThrow(message)
})

// The last column tells whether something is there. `src/a.txt/below` goes through a file as if it
// were a folder, which counts as absent and not as an error.
test.each<[string, PathVerb, string, boolean]>([
  ['inside', 'write', 'src/a.txt', true],
  ['out', 'delete', 'out', true],
  ['src', 'discard', 'src', true],
  ['outFolder/missing', 'delete', 'outFolder/missing', false],
  ['src/a.txt/below', 'read', 'src/a.txt/below', false],
])('"%s" resolves for %s', async (path, verb, target, exists) => {
  const resolved = await resolveWorktreeFilePath(root, path, verb)
  expect([resolved.target, resolved.stats !== undefined]).toEqual([join(root, target), exists])
})
