/*
 * Checks two summaries of a repository: the prefixes of its branch names, and the digest of the
 * rules files it holds for agents. The rules tests work on real temporary folders, because links,
 * file times and byte limits decide the result there.
 */
import { mkdirSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder, type Files } from '#test/kit/folders.ts'
import { summarizeBranchNames } from './branch-names.ts'
import { collectRulesFiles } from './rules-files.ts'

const branch = (name: string, committedAt = '', remote = false) =>
  remote ? { name: `origin/${name}`, nameWithoutRemote: name, remote, committedAt } : { name, remote, committedAt }

test('branches tell their prefixes by the newest examples, each name once', () => {
  const branches = [
    branch('main', '9'),
    branch('plain', '9'),
    branch('fix/a', '1'),
    branch('fix/a', '8', true),
    branch('fix/b', '7'),
    branch('fix/c', '6'),
    branch('feat/x', '9'),
    branch('ada/mine', '9'),
    branch('Dependabot/npm', '9'),
  ]
  // The local and the remote fix/a count as one, so prefixedCount 4 is fix/a, fix/b, fix/c and
  // feat/x. The examples go by time, 9, 8 and 7, which leaves out fix/c with 6.
  expect(summarizeBranchNames(branches, 'ada/')).toEqual({
    commonPrefixes: ['fix/', 'feat/'],
    examples: ['feat/x', 'fix/a', 'fix/b'],
    prefixedCount: 4,
    branchCount: 5,
  })
  expect(summarizeBranchNames([branch('a'), branch('b')])).toBeNull()
})

function openRepository(files: Files) {
  const folder = temporaryFolder(files)
  onTestFinished(() => folder.remove())
  return folder.path
}

test('rules come from the files that agents read, and from nowhere outside of the repository', async () => {
  const outside = openRepository({ 'rules/secret.mdc': 'secret', 'copilot-instructions.md': 'secret' })
  const root = openRepository({ 'CLAUDE.md': 'Use tabs.', 'docs/guide.md': 'No rules' })
  // Through a linked folder, lstat still sees a regular file, so the check of the real parent
  // folder has to drop these.
  symlinkSync(outside, join(root, '.cursor'))
  symlinkSync(outside, join(root, '.github'))
  // This link stays inside, but lstat doesn't report a link as a file, so the text appears once.
  symlinkSync(join(root, 'CLAUDE.md'), join(root, 'AGENTS.md'))
  expect(await collectRulesFiles(root)).toMatchObject({
    content: '--- CLAUDE.md ---\nUse tabs.',
    files: ['CLAUDE.md'],
  })
  mkdirSync(join(outside, 'empty'))
  expect(await collectRulesFiles(join(outside, 'empty'))).toBeNull()
})

test('long rules are cut between characters, and each change gives another fingerprint', async () => {
  // Each sign takes 3 bytes, so a file has 30,000 and the limit of 16,384 falls inside a
  // character. Three cut pieces fill 49,150 of the 49,152 bytes, which leaves no room for the
  // fourth header.
  const long = '€'.repeat(10_000)
  const names = ['a', 'b', 'c', 'd'].map((name) => `.cursor/rules/deep/${name}.mdc`)
  const root = openRepository(Object.fromEntries(names.map((name) => [name, long])))
  const first = (await collectRulesFiles(root))!
  expect(first.files).toEqual(names)
  expect(first.content.match(/\[truncated\]/g)).toHaveLength(3)
  expect(first.content).not.toContain('\uFFFD')
  expect(Buffer.byteLength(first.content)).toBeLessThanOrEqual(48 * 1024)
  // Size and text stay the same, so the file time alone has to change the hash.
  utimesSync(join(root, names[0]!), 1, 1)
  expect((await collectRulesFiles(root))!.fingerprint).not.toBe(first.fingerprint)
})
