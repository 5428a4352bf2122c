/*
 * Checks what the requests on a worktree's changes return and write: status, diffs, file contents,
 * searches, saves, deletions, staging and conflict resolution. Most expectations are compared with
 * real git or with the bytes on disk. The larger tests share one prepared worktree in the middle
 * of a merge, whose file names and contents the expected values rely on, so a change to it has to
 * be followed through those tests. Two tests build the operations directly from the page's lib and
 * events, in order to put in a trash that fails or that leaves git unable to finish.
 */
import {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { DiffSearchRequest } from '#common/git/diffs.ts'
import { editHash } from '#common/git/file-contents.ts'
import { createStagingOperations } from '#backend/repos/service/staging.ts'
import { createWorktreeFileOperations } from '#backend/repos/service/worktree-files.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { installHook, openGitPage, outcomeOf } from './testing/git-page.ts'

const numbered = (count: number, changed?: number) =>
  Array.from({ length: count }, (_, at) => (at === changed ? 'needle\n' : `line ${at}\n`)).join('')
const text = (content: string) => ({ kind: 'text', text: content })
const working = { kind: 'working' } as const
/**
 * Success also becomes a string, so a request that should have been refused fails the comparison
 * instead of throwing elsewhere.
 */
const messageOf = (request: Promise<unknown>) => request.then(String, (err: Error) => err.message)

/** Opens a page in the middle of a merge, with a file in every state. */
async function openBusyPage() {
  const page = await openGitPage({
    '.gitignore': '*.env\nbuild/\n',
    'edited [1].txt': numbered(30),
    staged: 'base\n',
    old: numbered(8).replaceAll('line', 'row'),
    both: 'base\n',
    dropped: 'base\n',
    'gone/file': 'gone\n',
  })
  const { repository, path } = page
  const first = await repository.git('rev-parse', 'HEAD')
  await repository.git('switch', '--quiet', '--create', 'topic')
  // Topic changes both files, while main changes one and deletes the other. The merge below then
  // leaves 'both' modified on both sides and 'dropped' deleted by them.
  const second = await repository.commit({ both: 'ours\n', dropped: 'ours\n' }, 'Ours')
  await repository.git('switch', '--quiet', 'main')
  rmSync(join(path, 'dropped'))
  await repository.commit({ both: 'theirs\n' }, 'Theirs')
  await repository.git('switch', '--quiet', 'topic')
  // Git exits with an error when a merge stops at conflicts, which is the state wanted here.
  await repository.git('merge', 'main').catch(() => {})
  // This file ends up with three contents: 'base' in the commit, 'index' in the index and 'work'
  // on disk. A read that compares the wrong pair of them shows the wrong text.
  writeFiles(path, { staged: 'index\n' })
  await repository.git('add', 'staged')
  await repository.git('mv', 'old', 'renamed é')
  rmSync(join(path, 'gone'), { recursive: true })
  // The NUL makes image.dat binary, small/ mixes a new file with an ignored one, and many/ holds
  // 300 empty files in three subfolders, enough for status to report the folder with a count
  // instead of the files.
  writeFiles(path, {
    'edited [1].txt': numbered(30, 5),
    staged: 'work\n',
    'small/new': 'a needle, a Needle\n',
    'small/a.env': '',
    'build/deep/out': '',
    'image.dat': '\0',
    ...Object.fromEntries(Array.from({ length: 300 }, (_, at) => [`many/${at % 3}/${at}`, ''])),
  })
  symlinkSync('staged', join(path, 'link'))
  return { ...page, first, second }
}

test('every read of a busy worktree agrees with git', async () => {
  const { git, root, path, repository, first, second } = await openBusyPage()
  // Builds the mode and blob id of an index entry, the form in which status identifies a staged
  // version.
  const stagedAs = async (name: string) => `100644 ${await repository.git('rev-parse', `:${name}`)}`
  expect(await git.status(path)).toEqual({
    staged: [
      { path: 'renamed é', oldPath: 'old', status: 'renamed', staged: await stagedAs('renamed é') },
      { path: 'staged', status: 'modified', staged: await stagedAs('staged') },
    ],
    unstaged: [
      { path: 'edited [1].txt', status: 'modified' },
      { path: 'gone/file', status: 'deleted' },
      { path: 'staged', status: 'modified' },
    ],
    conflicted: [
      { path: 'both', kind: 'both-modified' },
      { path: 'dropped', kind: 'deleted-by-them' },
    ],
    untracked: ['image.dat', 'link', 'small/new'],
    untrackedFolders: [{ path: 'many/', fileCount: 300 }],
    branch: 'topic',
    head: second,
    detached: false,
    upstream: null,
    ahead: 0,
    behind: 0,
    aheadOfBase: 1,
    operation: 'merge',
    canTrash: false,
    readAt: expect.any(Number),
  })

  // Pairs each summary with the git diff arguments that must give the same counts. The first
  // commit has no parent, so it is compared with the empty tree, whose id comes from hashing empty
  // input. The lowercase u leaves out unmerged files.
  const summaries = [
    [git.diffWorkingSummary(path), ['HEAD']],
    [git.diffBaseSummary(path), [first]],
    [git.diffBaseSummary(path, second), [second]],
    [git.diffCommitSummary(path, second), [first, second]],
    [git.diffCommitSummary(path, first), [await repository.git('hash-object', '-t', 'tree', '/dev/null'), first]],
    [git.diffRangeSummary(path, { from: second, to: 'main' }), [second, 'main']],
    [git.diffStaged(path), ['--staged', '--diff-filter=u']],
  ] as const
  for (const [summary, revisions] of summaries) {
    // Untracked files such as the link carry no counts here, and git diff does not list them, so
    // they are left out of the comparison.
    const counted = (await summary).files.filter(({ additions }) => additions !== undefined)
    expect(
      counted.map(
        (file) => `${file.additions}\t${file.deletions}\t${file.oldPath ? `${file.oldPath} => ` : ''}${file.path}`,
      ),
    ).toEqual((await repository.git('-c', 'core.quotePath=false', 'diff', '--numstat', ...revisions)).split('\n'))
  }
  const { files, untrackedFolders } = await git.diffWorkingSummary(path)
  expect([files.at(-2), untrackedFolders.length]).toEqual([
    { path: 'link', status: 'added', hunks: [], mode: '120000', fileId: expect.any(String) },
    1,
  ])
  // The link is renamed for a moment to show that an untracked file keeps the same fileId under
  // another name.
  renameSync(join(path, 'link'), join(path, 'moved'))
  expect((await git.diffWorkingSummary(path)).files).toContainEqual({ ...files.at(-2), path: 'moved' })
  renameSync(join(path, 'moved'), join(path, 'link'))
  expect((await git.diffUnstaged(path)).files.map((file) => [file.path, file.additions, file.deletions])).toEqual([
    ['edited [1].txt', 1, 1],
    ['gone/file', 0, 1],
    ['staged', 1, 1],
  ])

  // A file can be given as an object or as a list of paths, and the answers keep the order of the
  // request. Named without its old path, the renamed file counts as added with its 8 lines. The
  // unchanged .gitignore gives an empty diff.
  const chosen = [{ path: 'edited [1].txt' }, { path: 'renamed é', oldPath: 'old' }, ['renamed é'], ['.gitignore']]
  expect(await git.diffFiles(path, { source: working, files: chosen })).toMatchObject([
    {
      files: [
        { hunks: [{ header: '@@ -3,7 +3,7 @@ line 1' }], surround: { before: [{ lines: ['line 0', 'line 1'] }] } },
      ],
    },
    { files: [{ status: 'renamed', oldPath: 'old' }] },
    { files: [{ status: 'added', additions: 8 }] },
    { files: [] },
  ])

  const contents = (source: object, file = 'staged') =>
    git.getFileContents(path, { ...source, files: [{ path: file }] })
  // The reads start together while this table is built and are awaited one by one below, so they
  // also have to tolerate running side by side. Without a kind, file contents compare the index
  // with the disk.
  const reads = [
    [contents({}), [{ oldContent: text('index\n'), newContent: text('work\n') }]],
    [contents({ kind: 'staged' }), [{ oldContent: text('base\n'), newContent: text('index\n') }]],
    [contents(working, 'gone/file'), [{ oldContent: text('gone\n'), newContent: null }]],
    [contents({ kind: 'commit', hash: second }, 'both'), [{ oldContent: text('base\n'), newContent: text('ours\n') }]],
    [contents(working, 'image.dat'), [{ oldContent: null, newContent: { kind: 'binary', byteLength: 1 } }]],
    [contents({ kind: 'worktree' }, 'link'), [{ newContent: text('staged') }]],
    [git.listIgnoredEntries(path), ['build/', 'small/a.env']],
    [
      Promise.all(['small', 'build/deep/', 'many/', ''].map((name) => git.folderHoldsIgnored(path, name))),
      [true, true, false, true],
    ],
    [git.listUntrackedFolderFiles(path, 'many/'), { folder: 'many/', files: { length: 300 } }],
    [
      Promise.all(
        ['small/new', 'image.dat', 'many/0/0', 'link', 'many', '../x'].map((name) =>
          git.classifyUntrackedFile(path, name),
        ),
      ),
      ['text', 'binary', 'empty', 'text', 'unavailable', 'unavailable'],
    ],
    [git.mergeBase(path), { sha: first, targetBranch: 'main', override: null }],
    [
      git.log(path, { includeStats: true }),
      [{ hash: second, subject: 'Ours', stats: { files: 2, additions: 2, deletions: 2 } }],
    ],
    [
      git.branchList(path).then((all) => Object.fromEntries(all.map(({ name, current }) => [name, current]))),
      { topic: true, main: false },
    ],
    [root.folderFiles.files(path), { dirs: ['gone'] }],
  ] as const
  for (const [read, expected] of reads) expect(await read).toMatchObject(expected)

  for (const [file, message] of [
    [['a', 'b', 'c'], 'Choose one file, or a renamed file and its old path'],
    [[''], 'Invalid file path'],
    [['a\\..\\b'], "Invalid file path: 'a\\..\\b'"],
    [['C:/a'], "Invalid file path: 'C:/a'"],
  ] as const)
    expect(await messageOf(git.diffFiles(path, { source: working, files: [[...file]] }))).toBe(message)
  // A revision that looks like an option must be refused before it reaches git, which would
  // otherwise write its output to a file.
  expect(await outcomeOf(git.diffCommitSummary(path, '--output=x'))).toBe('invalid_request')
})

test('a file that was removed and written anew is one file that changed, also where git takes another for it', async () => {
  // The two files share no line, so git's search for renames cannot pair the wrong ones.
  const rows = numbered(20).replaceAll('line', 'row')
  const { git, path, repository } = await openGitPage({ removed: numbered(20), moved: rows })
  const base = await repository.git('rev-parse', 'HEAD')
  await repository.git('rm', '--quiet', 'removed')
  await repository.git('mv', 'moved', 'elsewhere')
  // Both names are taken again on disk while the index has them removed or renamed. 'removed'
  // differs in one line, and 'moved' keeps just the first of its 20 rows, hence the 19 deletions
  // below.
  writeFiles(path, { removed: numbered(20, 5), moved: 'row 0\n' })

  const expected = [
    { path: 'elsewhere', oldPath: 'moved', status: 'renamed' },
    { path: 'moved', status: 'modified' },
    { path: 'removed', status: 'modified' },
  ]
  const { files } = await git.diffWorkingSummary(path)
  expect(files).toEqual(expected.map((file) => expect.objectContaining(file)))
  const diffs = await git.diffFiles(path, {
    source: working,
    files: files.map(({ path, oldPath }) => ({ path, oldPath })),
  })
  expect(diffs.map((diff) => diff.files.map((file) => [file.status, file.additions, file.deletions]))).toEqual([
    [['renamed', 0, 0]],
    [['modified', 0, 19]],
    [['modified', 1, 1]],
  ])

  // The commit holds just the removal and the rename, and the rewritten files are now untracked.
  // Compared with the old base, the result must stay the same.
  await repository.git('commit', '--quiet', '-m', 'Remove')
  expect((await git.diffBaseSummary(path, base)).files).toMatchObject(expected)
})

test('the diff of a file that became a link, and of a link that became a file, has both texts', async () => {
  const { git, path, repository } = await openGitPage({ file: 'text\nmore\n' })
  symlinkSync('file', join(path, 'link'))
  await repository.commit({})
  for (const name of ['file', 'link']) rmSync(join(path, name))
  symlinkSync('elsewhere', join(path, 'file'))
  writeFiles(path, { link: 'own text\n' })
  const diffs = await git.diffFiles(path, { source: working, files: [{ path: 'file' }, { path: 'link' }] })
  // Git treats the target of a link as its text, and that has no line end. The note therefore
  // follows whichever side is the link.
  const note = '\\ No newline at end of file'
  expect(diffs).toMatchObject([
    { files: [{ hunks: [{ header: '@@ -1,2 +1 @@', body: `-text\n-more\n+elsewhere\n${note}` }], mode: '120000' }] },
    { files: [{ hunks: [{ header: '@@ -1 +1 @@', body: `-file\n${note}\n+own text` }], status: 'type-changed' }] },
  ])
})

test('new files are seen where their folder has replaced a file or a link', async () => {
  const { git, path } = await openGitPage({ '.gitignore': '*.env\n', file: '', 'deep/er': '', kept: '' })
  for (const name of ['file', 'deep/er', 'kept']) rmSync(join(path, name))
  // Three tracked files become folders. The one named kept holds nothing but an ignored file, so
  // it adds a deletion and no new file, which makes three deletions and three new files in total.
  writeFiles(path, { 'file/one': 'needle', 'file/in/two': '', 'deep/er/three': '', 'kept/a.env': '' })
  const replacing = ['deep/er/three', 'file/in/two', 'file/one']
  const { untracked, unstaged } = await git.status(path)
  expect([untracked.toSorted(), unstaged.length]).toEqual([replacing, 3])
  const { files } = await git.diffWorkingSummary(path)
  expect(files.flatMap((file) => (file.status === 'deleted' ? [] : file.path)).toSorted()).toEqual(replacing)
})

test('a diff search counts matches in hunks, whole files and untracked files, and outlives an endless pattern', async () => {
  const { git, path } = await openBusyPage()
  const search = async (query: string, more?: Partial<DiffSearchRequest>) =>
    (await git.diffSearch(path, { source: working, query, ...more })).files.map(
      (file) => `${file.matches} ${file.path}`,
    )
  await git.diffSearchPrepare(path, { source: working })
  expect(await search('needle')).toEqual(['1 edited [1].txt', '2 small/new'])
  expect(await search('Needle', { options: { matchCase: true } })).toEqual(['1 small/new'])
  expect([await search('line 29'), await search('line 29', { scope: 'files' })]).toEqual([[], ['1 edited [1].txt']])
  // A pattern that does not compile matches nothing instead of failing, and the headers of hunks
  // are not part of the searched text.
  expect([await search('(', { options: { regex: true } }), await search('@@')]).toEqual([[], []])

  // Sixty letters followed by a mark that the pattern cannot match force the nested repetition to
  // try an exponential number of ways to split them.
  await git.writeWorktreeFile(path, { path: 'staged', text: `${'a'.repeat(60)}!\n`, expectedHash: editHash('work\n') })
  // Deliberately not awaited: status has to be answered while this search runs, and the next
  // search must succeed while this one ends as cancelled.
  const endless = outcomeOf(search('^(a+)+$', { options: { regex: true } }))
  await git.status(path)
  expect([await search('a!'), await endless]).toEqual([['1 staged'], 'CANCELLED'])
})

test('a file that is too large to show is a placeholder, and its neighbours keep their lines', async () => {
  const { git, path } = await openGitPage({ huge: '', small: 'a\n' })
  // 600,000 lines come to about 7 MB: six bytes each for the word, the space and the line end,
  // plus up to six digits.
  writeFiles(path, { huge: numbered(600_000), small: 'b\n' })
  expect(await git.diffFiles(path, { source: working, files: [['huge'], ['small']] })).toMatchObject([
    { files: [{ hunks: [], truncated: { cause: 'file' } }] },
    { files: [{ hunks: [{ body: expect.stringContaining('+b') }] }] },
  ])
  const [huge] = await git.getFileContents(path, { files: [{ path: 'huge' }] })
  expect(huge?.newContent).toEqual({ kind: 'tooLarge', byteLength: statSync(join(path, 'huge')).size })
})

test('a picture that Git LFS keeps is shown as it was, where its bytes are here', async () => {
  const [here, elsewhere] = ['ab12'.padEnd(64, '0'), 'cd34'.padEnd(64, '0')]
  const pointer = (id: string, size = 4) =>
    `version https://git-lfs.github.com/spec/v1\noid sha256:${id}\nsize ${size}\n`
  const { git, path, repository } = await openGitPage({ 'a.png': pointer(here), 'a.data': pointer(here, 5) })
  // Git LFS files an object under the first two and the next two digits of its id. These four
  // bytes match the size in the pointer of a.png, while a.data claims five.
  writeFiles(path, { [`.git/lfs/objects/ab/12/${here}`]: '\0PNG' })
  const hash = await repository.commit({ 'a.png': pointer(elsewhere), 'a.data': '' })
  const files = [{ path: 'a.png' }, { path: 'a.data' }]
  // The old picture is replaced by its stored bytes. The new one points to an object that is not
  // here, so its pointer is shown as text, and so is that of a.data.
  expect(await git.getFileContents(path, { kind: 'commit', hash, files })).toMatchObject([
    { oldContent: { kind: 'binary', base64: btoa('\0PNG') }, newContent: text(pointer(elsewhere)) },
    { oldContent: text(pointer(here, 5)) },
  ])
})

test('a file that git compares as a program reads it comes whole as that, too', async () => {
  const { git, path, repository } = await openGitPage({ '.gitattributes': 'a diff=up\n', a: `${numbered(40)}\0` })
  // Git appends the file to this command, so tr reads it and removes the NUL that would otherwise
  // make both versions binary. Asked for whole, the diff then covers the 40 lines in one hunk.
  await repository.git('config', 'diff.up.textconv', 'tr -d "\\0" <')
  writeFiles(path, { a: `${numbered(40, 20)}\0` })
  const [diff] = await git.diffFiles(path, { source: working, files: [['a']], whole: true })
  expect(diff).toMatchObject({ files: [{ additions: 1, hunks: [{ header: '@@ -1,40 +1,40 @@' }] }] })
})

test('a save keeps mark, line ends and mode; of two from the same text only one is written', async () => {
  const { git, path, record } = await openGitPage({ file: '\uFEFFone\r\ntwo\nthree\r\n' })
  const file = join(path, 'file')
  chmodSync(file, 0o751)
  // A link occupies a name that a temporary file of this process might take. Writing through it
  // would create .gitconfig, and the listing at the end shows that neither this happened nor the
  // link was replaced.
  symlinkSync('.gitconfig', join(path, `.file.orvane-${process.pid}.tmp`))
  const [changes, fileChanges] = [record('git-changed'), record('file-changed')]
  const save = (content: string, expectedHash: string) =>
    git.writeWorktreeFile(path, { path: 'file', text: content, expectedHash })

  // The hash covers the text without the byte order mark but with its line ends. The editor sends
  // plain line feeds: known lines get their former ends back, so 'two' keeps its bare one, and the
  // new line gets a carriage return as well.
  const { hash } = await save('one\nnew\ntwo\nthree\n', editHash('one\r\ntwo\nthree\r\n'))
  expect([readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual([
    '\uFEFFone\r\nnew\r\ntwo\nthree\r\n',
    0o751,
  ])
  expect([changes, fileChanges]).toMatchObject([
    [{ scopes: ['working-tree'], paths: ['file', file] }],
    [{ path: file, gitAnnounced: true }],
  ])

  // Both saves start from the same hash, so whichever is written second no longer matches the
  // disk. The index of 'ok' then tells which letter the file must hold.
  const outcomes = await Promise.all(['A', 'B'].map((content) => outcomeOf(save(content, hash))))
  expect(outcomes.toSorted((a, b) => String(a).localeCompare(String(b)))).toEqual(['ok', 'STALE_EDIT'])
  expect(readFileSync(file, 'utf8')).toBe(`\uFEFF${'AB'[outcomes.indexOf('ok')]}`)
  expect(readdirSync(path).sort()).toEqual([`.file.orvane-${process.pid}.tmp`, '.git', 'file'])
})

test('nothing is written, read or deleted outside the working tree or in the metadata', async () => {
  const { git, path } = await openGitPage()
  writeFiles(join(path, '..'), { 'outside/secret': 'secret' })
  symlinkSync('../outside/secret', join(path, 'link'))
  symlinkSync('../outside', join(path, 'folder'))
  // In Latin-1 the é is a single byte that is not valid UTF-8. Decoding and saving such a file
  // would replace it.
  writeFileSync(join(path, 'latin'), Buffer.from('café', 'latin1'))
  // The hash sent below is that of the outside file, so the refusal for the link cannot come from
  // a stale hash. The upper-case .GIT counts because some file systems ignore case.
  for (const [name, message] of [
    ['link', 'link links outside this worktree'],
    ['folder/secret', 'Refusing to write outside the working tree: folder/secret'],
    ['.GIT/config', "Refusing to write git's own metadata: .GIT/config"],
    ['missing', 'No such file: missing'],
    ['latin', 'Not UTF-8 text, so it cannot be saved without loss: latin'],
  ] as const)
    expect(
      await messageOf(git.writeWorktreeFile(path, { path: name, text: '', expectedHash: editHash('secret') })),
    ).toBe(message)
  expect(await messageOf(git.getFileContents(path, { files: [{ path: 'folder/secret' }] }))).toMatch(
    /^Refusing to read/,
  )
  // One bad path refuses the whole request: latin comes first in the list and is still there
  // afterwards.
  expect(await messageOf(git.deleteWorktreeFiles(path, ['latin', 'folder/secret']))).toMatch(/^Refusing to delete/)
  // Deleting a link removes the link and not the file it leads to, and a missing path is passed
  // over.
  expect(await git.deleteWorktreeFiles(path, ['link', 'missing'])).toEqual({ trashed: false })
  expect(readdirSync(path).sort()).toEqual(['.git', 'README.md', 'folder', 'latin'])
  expect(readFileSync(join(path, 'folder/secret'), 'utf8')).toBe('secret')
})

test('staging takes the chosen paths literally and passes over what is gone', async () => {
  const { git, path, repository } = await openBusyPage()
  await repository.git('add', '--force', 'build/deep/out')
  // Read as a pattern, 'edited [1].txt' would match 'edited 1.txt'. This file has to stay
  // untracked when the other one is staged.
  writeFiles(path, { 'build/deep/out': 'again', 'edited 1.txt': '' })
  // 'gone' is now a deleted folder, 'never' did not exist, and 'old' was already renamed in the
  // index. Git add would stop at a path that matches nothing. The ignored build/deep/out is
  // accepted because it is tracked, and staging 'both' settles its conflict.
  await git.stage(path, ['edited [1].txt', 'gone', 'never', 'old', 'renamed é', 'small/', 'build/deep/out', 'both'])
  const { unstaged, untracked, conflicted } = await git.status(path)
  expect([unstaged, untracked, conflicted]).toMatchObject([
    [{ path: 'staged' }],
    ['edited 1.txt', 'image.dat', 'link'],
    [{ path: 'dropped' }],
  ])
  await git.stage(path)
  expect(await git.status(path)).toMatchObject({ unstaged: [], untracked: [], untrackedFolders: [] })
})

test('what lies beside other repositories is staged, and those are named', async () => {
  const { git, path, repository } = await openGitPage({ 'README.md': '' })
  // Three kinds of inner repository: one with a commit, one without, and a worktree of this same
  // repository. Only the first ends up in the index, as a reference to its commit, but the answer
  // names them all.
  await repository.git('clone', '--quiet', path, 'linked')
  await repository.git('init', '--quiet', 'unborn')
  await repository.git('worktree', 'add', '--quiet', 'own')
  writeFiles(path, { new: '', 'unborn/file': '' })
  expect((await git.stage(path)).toSorted()).toEqual(['linked', 'own', 'unborn'])
  const staged = 'A  linked\nA  new\n?? own/\n?? unborn/'
  expect(await repository.git('status', '--porcelain')).toBe(staged)
  // Asking for the two by name neither stages them nor fails.
  expect((await git.stage(path, ['own/', 'unborn/'])).toSorted()).toEqual(['own', 'unborn'])
  expect(await repository.git('status', '--porcelain')).toBe(staged)
})

test('a side is taken only for the files whose merged copy reached the trash', async () => {
  const { git, root, path, repository } = await openBusyPage()
  expect(await messageOf(git.resolveConflicts(path, ['both', 'staged'], 'incoming'))).toBe(
    'Not a conflicted file: staged',
  )
  const trashed: string[] = []
  // Stands in for the system trash: it fails at 'dropped' and reports how many files went before
  // it, from which the callers work out what remains.
  async function trash(targets: readonly string[]) {
    for (const [moved, target] of targets.entries()) {
      if (target.endsWith('dropped')) return { moved, failure: 'The trash is full' }
      trashed.push(readFileSync(target, 'utf8'))
      rmSync(target)
    }
    return { moved: targets.length }
  }
  const parts = { lib: root.lib, events: root.events, trash }
  const refusal = { code: 'TRASH_FAILED', data: { remaining: ['dropped'] } }
  // 'both' reached the trash and gets the incoming side, whereas 'dropped' keeps its conflict and
  // is named in the error, so the request can be repeated for the rest.
  await expect(
    createStagingOperations(parts).resolveConflicts(path, ['both', 'dropped'], 'incoming'),
  ).rejects.toMatchObject(refusal)
  await expect(
    createWorktreeFileOperations(parts).deleteWorktreeFiles(path, ['staged', 'dropped']),
  ).rejects.toMatchObject(refusal)
  // What was trashed from 'both' is the merged copy with its conflict marks, the version that the
  // chosen side would have overwritten.
  expect(trashed).toEqual([expect.stringContaining('<<<<<<<'), 'work\n'])
  expect([await repository.git('show', ':both'), (await git.status(path)).conflicted.length]).toEqual(['theirs', 1])

  // The incoming side deleted this file, so taking that side removes it.
  await git.resolveConflicts(path, ['dropped'], 'incoming')
  expect([existsSync(join(path, 'dropped')), (await git.status(path)).conflicted]).toEqual([false, []])
})

test('a conflicted file is as it was when its side could not be taken', async () => {
  const { root, path } = await openBusyPage()
  // Git refuses to write the index while this lock file exists. The trash has already taken the
  // merged copy by then, so the copy must be put back for the last check to hold.
  writeFiles(path, { '.git/index.lock': '' })
  async function trash([target = '']: readonly string[]) {
    rmSync(target)
    return { moved: 1 }
  }
  const { resolveConflicts } = createStagingOperations({ lib: root.lib, events: root.events, trash })
  expect(await outcomeOf(resolveConflicts(path, ['both'], 'incoming'))).toBe('INDEX_LOCKED')
  expect(readFileSync(join(path, 'both'), 'utf8')).toMatch(/^<<<<<<< HEAD\nours\n/)
})

test("a conflict of a submodule is resolved with the chosen side's commit", async () => {
  const { git, path, repository } = await openGitPage()
  async function pointTo(digit: string) {
    // Mode 160000 records a submodule's commit straight in the index, so no library repository is
    // needed. The digit repeated 40 times stands for the commit id.
    await repository.git('update-index', '--add', '--cacheinfo', `160000,${digit.repeat(40)},library`)
    await repository.git('commit', '-m', 'Move the library')
  }
  await pointTo('1')
  await repository.git('switch', '--create', 'topic')
  await pointTo('2')
  await repository.git('switch', 'main')
  await pointTo('3')
  await repository.git('merge', 'topic').catch(() => {})
  await git.resolveConflicts(path, ['library'], 'incoming')
  // The 0 is the stage of a settled entry, and topic, the incoming side, pointed to the commit
  // made of twos.
  expect(await repository.git('ls-files', '--stage', 'library')).toBe(`160000 ${'2'.repeat(40)} 0\tlibrary`)
})

test('a file outside of a sparse checkout is staged, and its conflict resolved, like any other, whatever a hook says of it', async () => {
  const { git, path, repository } = await openGitPage({ 'in/a': '', 'out/both': 'base\n', 'out/dropped': 'base\n' })
  await repository.git('switch', '--create', 'topic')
  await repository.git('rm', 'out/dropped')
  await repository.commit({ 'out/both': 'theirs\n' })
  await repository.git('switch', 'main')
  await repository.commit({ 'out/both': 'ours\n', 'out/dropped': 'ours\n' })
  // From here on the files in out/ are left out of the working tree, and git add by default
  // refuses paths there.
  await repository.git('sparse-checkout', 'set', 'in')
  expect(await git.merge(path, 'topic')).toMatchObject({ files: [{ path: 'out/both' }, { path: 'out/dropped' }] })
  // Git checkout returns the status of this hook even though the files were written, so a failure
  // status alone does not mean that the side was not taken.
  installHook(repository, 'post-checkout', 'exit 2')
  await git.resolveConflicts(path, ['out/both', 'out/dropped'], 'incoming')
  expect(await git.continueOperation(path)).toEqual({ conflicted: false })
  // The two branches differed just in the conflicted files. With the incoming side taken for both,
  // the merge result equals topic.
  expect(await repository.git('diff', '--name-only', 'HEAD', 'topic')).toBe('')
  writeFiles(path, { 'out/new': '' })
  await git.stage(path)
  expect(await repository.git('status', '--porcelain')).toBe('A  out/new')
})

test('a search of too much text narrows to the changes, and says so when those are too large too', async () => {
  // Each line is 1023 letters and a line end, so 33 * 1024 lines make 33 MiB.
  const lines = `${'x'.repeat(1023)}\n`.repeat(33 * 1024)
  const { git, path } = await openGitPage({ huge: `${lines}end\n` })
  const search = () => git.diffSearch(path, { source: working, query: 'needle', scope: 'files' })
  writeFiles(path, { huge: `${lines}needle\n` })
  // Just the last line differs, so its diff is small enough to search although the whole text is
  // not.
  expect(await search()).toMatchObject({ files: [{ path: 'huge', matches: 1 }], narrowedToChanges: true })
  // With the file deleted, the change itself consists of the whole 33 MiB, and there is nothing
  // smaller left to narrow to.
  await git.deleteWorktreeFiles(path, ['huge'])
  expect(await search()).toEqual({ files: [], tooLarge: true })
})
