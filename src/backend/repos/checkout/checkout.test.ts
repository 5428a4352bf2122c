/*
 * Moves real git checkouts from one commit to another and checks that files, index and refs change
 * as a whole, or that the user's own work stays as it was. Most tests commit the target, note both
 * hashes and reset hard to the start, so that both commits exist while the working tree is on the
 * first. The change then runs through `checkouts.change`, or in a forked process that gets killed,
 * after which `finishChanges` has to bring the repository to one side or the other. Results are
 * read with plain git and from the files, and names in `.git` tell whether locks or folders of a
 * change remain.
 */
import { execFileSync, fork, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  closeSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles, type Files } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import type { Draft } from './checkout-change.ts'
import { bringTree, stageFromIndex } from './tree-moves.ts'

/**
 * Both scripts run as processes of their own, because a kill has to end the whole process that
 * makes the change, and here that would be the test runner.
 */
const killedChange = fileURLToPath(new URL('./testing/killed-change.ts', import.meta.url))
const killedCommit = fileURLToPath(new URL('./testing/killed-commit.ts', import.meta.url))

/**
 * Has to be called while a test runs, since it ties the disposal of library and repository to the
 * end of that test. The library goes first, so that it does not outlive the repository it works
 * on.
 */
async function openCheckout(files?: Files) {
  const kit = createTestLibrary()
  const repository = await createRepository(files)
  onTestFinished(() => {
    kit[Symbol.dispose]()
    repository[Symbol.dispose]()
  })
  const { path } = repository
  const { checkouts } = kit.library
  return {
    repository,
    path,
    checkouts,
    sha: (revision: string) => repository.git('rev-parse', revision),
    read: (name: string) => readFileSync(join(path, name), 'utf8'),
    // The expected values rely on output that has lost its last line break but keeps its leading
    // space: ` M kept` is an edit that is not staged, `A  c` a staged new file.
    status: () => repository.git('status', '--porcelain'),
    /** Moves `main` and its files from one commit to another. */
    move: (from: string, to: string) =>
      checkouts.change(path, {
        reason: 'move',
        refs: [{ ref: 'refs/heads/main', from, to }],
        // The two-tree merge applies only what differs between `from` and `to`, so an index entry
        // that is the same in both commits is carried over. The answer `'follow-index'` stands in
        // place of a list of paths, such as the discard further down returns.
        async prepare({ stage }) {
          await stage(['read-tree', '-m', '-u', from, to])
          return 'follow-index'
        },
      }),
  }
}

// Index version 4 shortens each path against the one before it, while version 2 writes paths in
// full, so both forms have to be read and written correctly.
test.each(['2', '4'])(
  'a checkout moves there and back, whatever changes, with an index of version %s',
  async (version) => {
    const { repository, path, sha, move, status, read } = await openCheckout({
      kept: '1\n',
      edited: '1\n',
      gone: '1\n',
      'folder/a': '1\n',
      'folder/b': '1\n',
      file: '1\n',
      script: '1\n',
      linked: '1\n',
      'caf\u00e9/\u00fc': '1\n',
      '.gitattributes': '* -text\n',
    })
    await repository.git('update-index', '--index-version', version)
    const from = await sha('HEAD')
    // `folder` becomes a file, `file` a folder and `linked` a symbolic link, so the old ones must
    // go before anything can be written in their place. `gone` is simply deleted.
    for (const name of ['gone', 'folder', 'file', 'linked']) rmSync(join(path, name), { recursive: true })
    writeFiles(path, {
      edited: '2\n',
      folder: 'file\n',
      'file/inside': '2\n',
      'new/deep/er': '2\n',
      'caf\u00e9/\u00fc': '2\n',
    })
    // The attributes arrive in the same commit as the file they govern. Git stores `a\nb\n` and
    // has to check it out as `a\r\nb\r\n`, which only works if the new rules count during the move
    // itself.
    writeFiles(path, { '.gitattributes': '*.crlf text eol=crlf\n', 'x.crlf': 'a\nb\n' })
    chmodSync(join(path, 'script'), 0o755)
    symlinkSync('edited', join(path, 'linked'))
    // Given no files, the commit takes what lies in the working tree by now, including the new
    // mode of `script` and the link.
    const to = await repository.commit({})
    await repository.git('reset', '--quiet', '--hard', from)
    // Neither file stands in the way: `kept` is the same in both commits, and `untracked` is in
    // neither. Both must come through the two moves untouched.
    writeFiles(path, { kept: 'mine\n', untracked: 'mine\n' })
    // Git does not track empty folders, so no status would mention these. They must not keep
    // `folder` from becoming a file.
    mkdirSync(join(path, 'folder/left/empty'), { recursive: true })

    expect(await move(from, to)).toEqual({ is: 'done' })
    // Read without a refresh: the index knows the files that have just come.
    expect(await repository.git('diff-files', '--name-only')).toBe('kept')
    expect([await status(), await sha('HEAD'), read('x.crlf')]).toEqual([' M kept\n?? untracked', to, 'a\r\nb\r\n'])
    expect([read('file/inside'), read('folder'), lstatSync(join(path, 'linked')).isSymbolicLink()]).toEqual([
      '2\n',
      'file\n',
      true,
    ])
    // The way back turns each kind of change round: what was added is now deleted, and `new` must
    // vanish along with the folder `deep` that is emptied inside it.
    expect(await move(to, from)).toEqual({ is: 'done' })
    expect([await status(), await sha('HEAD'), existsSync(join(path, 'new'))]).toEqual([
      ' M kept\n?? untracked',
      from,
      false,
    ])
    // The reflog of HEAD has to show one entry for each direction, with the `reason` as its
    // message.
    expect(await repository.git('log', '-g', '--format=%gs', '-2')).toBe('move\nmove')
  },
)

// `at` is the path that the refusal names, which need not be the file the user wrote: for
// `added/mine` it is `added`, the file that the commit wants to put there. For a file `deep` it is
// that file, which blocks `deep/er`.
test.each<{ name: string; prepare: Files; mark?: string; because: string; at: string }>([
  { name: 'an edited file', prepare: { edited: 'mine\n' }, because: 'edited-meanwhile', at: 'edited' },
  ...['--assume-unchanged', '--skip-worktree'].map((mark) => ({
    name: `an edited file that git overlooks by ${mark}`,
    prepare: { edited: 'mine\n' },
    mark,
    because: 'edited-meanwhile',
    at: 'edited',
  })),
  { name: 'an untracked file', prepare: { added: 'mine\n' }, because: 'in-the-way', at: 'added' },
  {
    name: 'an ignored file',
    prepare: { added: 'mine\n', '.git/info/exclude': 'added' },
    because: 'in-the-way',
    at: 'added',
  },
  { name: 'a file in the place of a folder', prepare: { deep: 'mine\n' }, because: 'in-the-way', at: 'deep' },
  { name: 'a folder in the place of a file', prepare: { 'added/mine': 'mine\n' }, because: 'in-the-way', at: 'added' },
])('$name refuses a change, which changes nothing then', async ({ prepare, mark, because, at }) => {
  const { repository, path, sha, move, status } = await openCheckout({ edited: '1\n', other: '1\n' })
  const from = await sha('HEAD')
  const to = await repository.commit({ edited: '2\n', other: '2\n', added: '2\n', 'deep/er': '2\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  // With either mark git stops reporting edits to the file, so a status cannot reveal this one.
  // The refusal has to come from a look at the file itself.
  if (mark) await repository.git('update-index', mark, at)
  writeFiles(path, prepare)
  // Taken after the user's files are written, because the status is already not empty in some of
  // the cases. What counts is that the refusal leaves it the same.
  const before = await status()
  expect(await move(from, to)).toEqual({ is: 'refused', because, path: at })
  expect([await status(), await sha('HEAD')]).toEqual([before, from])
  // A refusal must also clean up after itself: a lock left behind would block the next git command
  // that writes the index.
  expect(readdirSync(join(path, '.git')).filter((name) => /lock|orvane/.test(name))).toEqual([])
})

test('git goes on seeing an edit as long and as new as what it knows, while other files change', async () => {
  // `same\n` and `mine\n` are both five bytes long, so the size cannot give the edit away.
  const { repository, path, sha, checkouts, status } = await openCheckout({ a: '1\n', kept: 'same\n' })
  // So that only size and time tell.
  await repository.git('config', 'core.trustctime', 'false')
  const [file, index] = [join(path, 'kept'), join(path, '.git/index')]
  utimesSync(file, 1e9, 1e9)
  await repository.git('update-index', '--refresh')
  writeFileSync(file, 'mine\n')
  // The edit now has the size and time that the index recorded. Git still compares the content,
  // because the index is no newer than the file. An index written anew gets a later time, which
  // would end that comparison and hide the edit unless the change takes care of it.
  for (const each of [file, index]) utimesSync(each, 1e9, 1e9)
  writeFiles(path, { a: 'edit\n' })
  const prepare = async (draft: Draft) => {
    // Only `a` is staged and named as changed, so nothing asks for `kept` to be looked at. Its
    // edit has to survive the new index all the same.
    await stageFromIndex(draft, ['a'])
    return [{ path: 'a' }]
  }
  expect(await checkouts.change(path, { reason: 'discard', prepare })).toEqual({ is: 'done' })
  expect(await status()).toBe(' M kept')

  // Somebody writes after we have looked, and while a commit still holds the lock.
  writeFileSync(file, 'same\n')
  await repository.git('update-index', '--refresh')
  const [from, to] = [await sha('HEAD'), await repository.commit({ a: '2\n' })]
  await repository.git('reset', '--quiet', '--hard', from)
  const second = () => Math.floor(Date.now() / 1000)
  const before = second()
  // Starting at the beginning of a second leaves nearly all of it for the steps up to the edit.
  // Git commonly compares file times in whole seconds, so an edit within the same second looks
  // unchanged by its time.
  await vi.waitUntil(() => second() > before)
  writeFileSync(file, 'same\n')
  await repository.git('update-index', '--refresh')
  // A lock made by hand stands for the commit. The change prepares itself as far as it can and
  // then waits until this file is gone.
  writeFileSync(`${index}.lock`, '')
  // Folders of the change before may still be here, so only a name that is not in this list can
  // belong to the new one.
  const earlier = readdirSync(join(path, '.git'))
  const refs = [{ ref: 'refs/heads/main', from, to }]
  const changing = checkouts.change(path, { reason: 'move', refs, prepare: bringTree(from, to) })
  const isLookedAt = () =>
    readdirSync(join(path, '.git')).some(
      (name) => !earlier.includes(name) && existsSync(join(path, '.git', name, 'plain.lock')),
    )
  await vi.waitUntil(isLookedAt, { interval: 1 })
  // Fails if the file already differs, which proves that it was still unedited at this point.
  // Without optional locks git does not write a refreshed index on the side.
  await repository.git('--no-optional-locks', 'diff', '--quiet')
  writeFileSync(file, 'mine\n')
  const written = second()
  // The new index must come into place in a later second than the edit. Otherwise git would
  // compare the content anyway, and the test would pass without proving anything.
  await vi.waitUntil(() => second() > written, { interval: 1 })
  rmSync(`${index}.lock`)
  expect(await changing).toEqual({ is: 'done' })
  expect(await status()).toBe(' M kept')
})

test('a branch that has moved leaves index and files as they were', async () => {
  const { repository, path, sha, checkouts, status } = await openCheckout({ a: '1\n' })
  const from = await sha('HEAD')
  const to = await repository.commit({ a: '2\n', b: '2\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  const change = checkouts.change(path, {
    reason: 'move',
    refs: [{ ref: 'refs/heads/main', from, to }],
    async prepare({ stage }) {
      await stage(['read-tree', '-m', '-u', from, to])
      // Moves `main` past `from` while the change is being prepared. The commit is empty, so its
      // tree is the old one: a clean status then means that neither files nor index have changed,
      // and the subject `Meanwhile` that the branch was not overwritten.
      execFileSync('git', ['commit', '--quiet', '--allow-empty', '-m', 'Meanwhile'], { cwd: path })
      return 'follow-index'
    },
  })
  await expect(change).rejects.toThrow('refs/heads/main')
  expect([await status(), await repository.git('log', '-1', '--format=%s')]).toEqual(['', 'Meanwhile'])
})

// The branch is the dividing line. A change that is cut off before it moves is taken back, and one
// that is cut off afterwards is carried through.
test.each([
  { name: 'while files are replaced', at: 'swap', outcome: 'before' },
  { name: 'before the branch moves', at: 'refs', outcome: 'before' },
  { name: 'after the branch has moved', at: 'done', outcome: 'after' },
])('a change that is killed $name is whole once it is finished', async ({ at, outcome }) => {
  const { repository, path, sha, checkouts, status } = await openCheckout({ a: '1\n', b: '1\n', 'deep/c': '1\n' })
  const from = await sha('HEAD')
  // With `deep/c` deleted, `a` and `b` edited and `d` added, a half-made change could show in any
  // of the three ways.
  rmSync(join(path, 'deep'), { recursive: true })
  const to = await repository.commit({ a: '2\n', b: '2\n', d: '2\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  writeFiles(path, { mine: 'mine\n' })
  const killed = fork(killedChange, [path, from, to, at], { stdio: 'pipe' })
  await once(killed, 'exit')
  // The signal tells a real kill from a script that failed early or ran to its end. The lock that
  // is left behind keeps git from working on a half-changed tree until the change is finished.
  expect([killed.signalCode, existsSync(join(path, '.git/index.lock'))]).toEqual(['SIGKILL', true])

  await checkouts.finishChanges(path)
  expect([await status(), await sha('HEAD')]).toEqual(['?? mine', outcome === 'after' ? to : from])
  expect(readdirSync(join(path, '.git')).filter((name) => /lock|orvane/.test(name))).toEqual([])
})

test('what was written into a new file stays when its change is taken back, and git is not locked', async () => {
  const { repository, path, sha, move, read, status } = await openCheckout({ a: '1\0', b: '1\n' })
  const from = await sha('HEAD')
  const to = await repository.commit({ a: '2\0', b: '2\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  // The hook runs when the branch is about to move, with the new files already in place. It writes
  // into `a` and refuses the move, so the change has to be taken back over a file that somebody
  // has just written to. It is installed after the reset, whose own ref update it would refuse
  // too.
  writeFiles(path, { '.git/hooks/reference-transaction': "#!/bin/sh\nprintf 'mine\\0' > a\nexit 1\n" })
  chmodSync(join(path, '.git/hooks/reference-transaction'), 0o755)
  await expect(move(from, to)).rejects.toThrow('hook')
  expect([await status(), read('a'), await sha('HEAD')]).toEqual([' M a', 'mine\0', from])
  const kept = readdirSync(join(path, '.git')).filter((name) => /lock|orvane/.test(name))
  expect(kept).toEqual([expect.stringMatching('^orvane-kept-')])
  // Both versions survive: `a` keeps what the hook wrote, and the content from before the change
  // lies in the folder that was kept, instead of overwriting it.
  expect(read(`.git/${kept[0]}/kept/0`)).toBe('1\0')
})

test('a git that goes on writing after a kill keeps no change from being finished', async () => {
  const { repository, path, sha, checkouts, status } = await openCheckout({ a: '1\n', b: '1\n' })
  const from = await sha('HEAD')
  const to = await repository.commit({ a: '2\n', b: '2\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  const killed = fork(killedChange, [path, from, to, 'swap'], { stdio: 'pipe' })
  await once(killed, 'exit')
  // These folders look like those of other changes whose process is dead. The loop below keeps
  // adding files to them, so an attempt to delete one may find it filled again. That must not hold
  // up the real change.
  const names = ['orvane-change-1-a', 'orvane-change-1-b', 'orvane-change-1-c']
  const owner = JSON.stringify({ pid: killed.pid })
  writeFiles(path, Object.fromEntries(names.map((name) => [`.git/${name}/owner.json`, owner])))
  const script = `while :; do i=$((i+1)); for name in ${names.join(' ')}; do echo > $name/$i; done; done`
  const writer = spawn('sh', ['-c', script], { cwd: join(path, '.git'), stdio: 'ignore' })
  // Vitest runs these hooks in reverse order, so the writer is gone before `openCheckout` disposes
  // of the repository it writes into.
  onTestFinished(async () => {
    writer.kill('SIGKILL')
    await once(writer, 'exit')
  })
  // The last name is reached at the end of each round, so its first file shows that the loop has
  // been through all three folders.
  await vi.waitUntil(() => existsSync(join(path, '.git', names.at(-1)!, '1')))

  await checkouts.finishChanges(path)
  expect([await status(), existsSync(join(path, '.git/index.lock'))]).toEqual(['', false])
})

test('words that come while a file is replaced are in the new one', async () => {
  // Nine equal lines keep the first line, which the commit changes, apart from the end, where the
  // late words go. The two edits can therefore be merged without a conflict.
  const lines = (first: string, last: string) => `${first}\n${'same\n'.repeat(9)}${last}\n`
  const { repository, path, sha, move, read, status } = await openCheckout({ a: lines('1', '1'), b: '1\n' })
  const from = await sha('HEAD')
  const to = await repository.commit({ a: lines('2', '1'), b: '2\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  // An open descriptor stays with the old file even when another one takes over its name. What is
  // written through it later would be lost unless it is carried over.
  const file = openSync(join(path, 'a'), 'a')
  expect(await move(from, to)).toEqual({ is: 'done' })
  // An editor that had opened the file before.
  writeSync(file, 'late\n')
  closeSync(file)
  // The change has already reported `done` by the time the words are written, so they are brought
  // over afterwards and have to be waited for.
  await vi.waitFor(() => expect(read('a')).toBe(`${lines('2', '1')}late\n`), 5000)
  expect(await status()).toBe(' M a')
})

test('a commit that puts back the old index and then fails takes nothing of the change away', async () => {
  const { repository, path, sha, move, status } = await openCheckout({ a: '1\n' })
  const from = await sha('HEAD')
  const to = await repository.commit({ a: '2\n', b: '2\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  const index = join(path, '.git/index')
  const before = readFileSync(index)
  await move(from, to)
  // Written beside the index and renamed over it, as git itself does. With the old index and the
  // new HEAD, `a` would show as staged back to `1` and `b` as staged for deletion, until the index
  // of the change is restored.
  writeFileSync(`${index}.old`, before)
  renameSync(`${index}.old`, index)
  await vi.waitFor(async () => expect(await status()).toBe(''), 5000)
})

test('a change that another container makes is left alone, until its lock is no longer renewed', async () => {
  const { repository, path, sha, checkouts, status } = await openCheckout({ a: '1\n' })
  const from = await sha('HEAD')
  const to = await repository.commit({ a: '2\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  await once(fork(killedChange, [path, from, to, 'refs'], { stdio: 'pipe' }), 'exit')
  const folder = join(
    path,
    '.git',
    readdirSync(join(path, '.git')).find((name) => name.startsWith('orvane-change-'))!,
  )
  const owner = JSON.parse(readFileSync(join(folder, 'owner.json'), 'utf8'))
  // Under another `system` the process number says nothing here, as it belongs to a different
  // container. Only the time of the `lock` file can tell whether the owner is still at work.
  writeFileSync(join(folder, 'owner.json'), JSON.stringify({ ...owner, system: 'another' }))
  // Plays the living owner. While the time keeps moving, `finishChanges` has to return and leave
  // both the folder and the index lock alone.
  const renewal = setInterval(() => utimesSync(join(folder, 'lock'), new Date(), new Date()), 10)
  await checkouts.finishChanges(path)
  clearInterval(renewal)
  expect([existsSync(folder), existsSync(join(path, '.git/index.lock'))]).toEqual([true, true])
  // After a restart of its container, nobody gets a prompt before it is known to be cut off.
  const nearlySilent = Date.now() / 1000 - 19
  // Nobody renews the lock now, but it is not yet old enough to be given up at once. The call
  // below has to wait that out and finish the change, not return early. `utimesSync` takes numbers
  // as seconds, hence the division above.
  utimesSync(join(folder, 'lock'), nearlySilent, nearlySilent)
  await checkouts.finishChanges(path)
  expect([await status(), await sha('HEAD'), existsSync(folder)]).toEqual(['', from, false])
})

// Elsewhere there may be no second disk.
test.runIf(existsSync('/dev/shm'))('a worktree on another disk than its repository changes too', async () => {
  const { repository, path, sha, checkouts } = await openCheckout({ a: '1\n' })
  const from = await sha('HEAD')
  const to = await repository.commit({ a: '2\n', b: '2\n' })
  const worktree = mkdtempSync('/dev/shm/checkout-')
  onTestFinished(() => rmSync(worktree, { recursive: true }))
  // There is no reset in this test: `main` stays on `to`, while the new branch `other` starts at
  // `from` in the worktree. A file cannot be renamed from one disk to another, so the change
  // cannot rely on moving files between the repository's `.git` and this folder.
  await repository.git('worktree', 'add', '--quiet', '-b', 'other', worktree, from)
  const git = (...args: string[]) => execFileSync('git', args, { cwd: worktree, encoding: 'utf8' })
  const outcome = await checkouts.change(worktree, {
    reason: 'move',
    refs: [{ ref: 'refs/heads/other', from, to }],
    prepare: bringTree(from, to),
  })
  expect([outcome, git('status', '--porcelain'), git('rev-parse', 'HEAD').trim(), path]).toEqual([
    { is: 'done' },
    '',
    to,
    path,
  ])
})

test.runIf(existsSync('/dev/shm'))('files from the image of a container change too', async ({ skip }) => {
  const { repository, path, sha } = await openCheckout({ a: '1\n', b: '1\n' })
  const from = await sha('HEAD')
  const to = await repository.commit({ a: '2\n', b: '2\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  const own = mkdtempSync('/dev/shm/orvane-test-')
  onTestFinished(() => rmSync(own, { recursive: true }))
  for (const name of ['upper', 'work', 'place']) mkdirSync(join(own, name))
  // The repository is the lower layer, like files that come with an image. Whatever the change
  // writes must end up in `upper`, and the files below must stay as they are.
  const layers = `lowerdir=${path},upperdir=${own}/upper,workdir=${own}/work,xino=off`
  // The mount goes with its process.
  const within = (command: string) =>
    spawnSync('unshare', ['--mount', 'sh', '-c', `mount -t overlay overlay -o ${layers} ${own}/place && ${command}`], {
      timeout: 20_000,
    })
  // Mounting needs rights that many environments do not give, so a command that does nothing tries
  // it first.
  if (within('true').status !== 0) skip('Nothing can be mounted here.')
  // The exit status is not looked at, as the script ends by being killed. Since the mount is gone
  // by then, the results are read straight from the upper layer.
  within(`exec '${process.execPath}' '${killedChange}' ${own}/place ${from} ${to} done`)
  expect(readFileSync(join(own, 'upper/.git/refs/heads/main'), 'utf8').trim()).toBe(to)
  expect([readFileSync(join(own, 'upper/a'), 'utf8'), readFileSync(join(path, 'a'), 'utf8')]).toEqual(['2\n', '1\n'])
})

test('a change that was done stays, whatever came before the next start', async () => {
  const { repository, path, sha, checkouts, status } = await openCheckout({ a: '1\n' })
  const from = await sha('HEAD')
  await repository.git('checkout', '--quiet', '-b', 'other')
  const to = await repository.commit({ a: '2\n', b: '2\n' })
  await repository.git('checkout', '--quiet', 'main')
  const head = 'refs/heads/other'
  expect(await checkouts.change(path, { reason: 'switch', head, prepare: bringTree(from, to) })).toEqual({ is: 'done' })
  // Ends this library as a stop of the program would. `c` is staged only afterwards, so if the
  // next start put the index of the finished change in place again, `c` would drop out of it.
  checkouts.dispose()
  writeFiles(path, { c: '3\n' })
  await repository.git('add', 'c')

  using next = createTestLibrary()
  await next.library.checkouts.finishChanges(path)
  expect(await status()).toBe('A  c')
})

test('a new link goes again when its change is taken back', async () => {
  const { repository, path, sha, checkouts, status } = await openCheckout({ z: '1\n' })
  const from = await sha('HEAD')
  symlinkSync('z', join(path, 'link'))
  // The commit takes in the link as well, so the reset removes it and the change has to create it
  // anew. Killed before the branch moves, it must delete the link again, or the status would show
  // it as untracked.
  const to = await repository.commit({ z: '2\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  const killed = fork(killedChange, [path, from, to, 'refs'], { stdio: 'pipe' })
  await once(killed, 'exit')
  await checkouts.finishChanges(path)
  expect(await status()).toBe('')
})

test('a branch that gets a commit while it is being checked out is not checked out without that commit', async () => {
  const { repository, path, checkouts, sha, status } = await openCheckout({ a: 'one\n' })
  await repository.addBranch('topic', { b: 'two\n' })
  const [from, seen] = [await sha('HEAD'), await sha('topic')]
  // Makes a commit on top of `topic` without moving any ref. It has the same tree, so only the
  // hash can tell that the branch has moved on.
  const later = await repository.git('commit-tree', 'topic^{tree}', '-p', 'topic', '-m', 'Later')
  const switching = checkouts.change(path, {
    reason: 'checkout: moving from main to topic',
    refs: [{ ref: 'refs/heads/topic', from: seen, to: seen }],
    head: 'refs/heads/topic',
    async prepare(draft) {
      await repository.git('update-ref', 'refs/heads/topic', later)
      return bringTree(from, seen)(draft)
    },
  })
  await expect(switching).rejects.toThrow('has moved')
  expect([await repository.git('symbolic-ref', 'HEAD'), await status()]).toEqual(['refs/heads/main', ''])
})

test('a change that can neither go on nor back stays locked, and is whole once git lets it be', async () => {
  const { repository, path, checkouts, sha, status } = await openCheckout({ a: 'old' })
  const [from, to] = [await sha('HEAD'), await repository.commit({ a: 'new' })]
  await repository.git('reset', '--quiet', '--hard', from)
  const stuck = join(path, '.git/stuck')
  // Git passes the stage of a ref update as `$1`. The first update that is committed creates
  // `stuck`, and from then on the hook refuses every update at `prepared`. So `main` moves, HEAD
  // cannot follow, and `main` cannot be moved back either. The closing `:` lets everything else
  // succeed.
  const hook = join(path, '.git/hooks/reference-transaction')
  // The branch moves; from then on nothing does.
  writeFiles(path, {
    '.git/hooks/reference-transaction': `#!/bin/sh\n[ $1 = prepared ] && [ -e '${stuck}' ] && exit 1\n[ $1 = committed ] && : > '${stuck}'\n:`,
  })
  chmodSync(hook, 0o755)
  const changing = checkouts.change(path, {
    reason: 'move',
    refs: [{ ref: 'refs/heads/main', from, to }],
    head: to,
    prepare: bringTree(from, to),
  })
  await expect(changing).rejects.toThrow('aborted by hook')
  // With the branch moved and HEAD not, a commit would record a half-made state. The index lock is
  // what prevents it.
  await expect(repository.git('commit', '--quiet', '--all', '--message', 'Half')).rejects.toThrow('index.lock')
  rmSync(hook)
  // Nothing calls `finishChanges` here. The library has to try again by itself once the hook is
  // gone, and it goes forward: HEAD and `main` both end on `to`.
  await vi.waitUntil(() => !existsSync(join(path, '.git/index.lock')), { timeout: 30_000 })
  expect([await sha('HEAD'), await sha('main'), await status()]).toEqual([to, to, ''])
})

test('another branch that is checked out right after a change keeps its own index', async () => {
  const { repository, path, sha, move, status } = await openCheckout({ a: 'old' })
  await repository.git('branch', 'other')
  const [from, to] = [await sha('HEAD'), await repository.commit({ a: 'new' })]
  await repository.git('reset', '--quiet', '--hard', from)
  await move(from, to)
  await repository.git('switch', '--quiet', 'other')
  // The folder of a change outlasts its `done`, while the library still watches over the index.
  // Only once it is gone can nothing more be put back over the index that the switch has written.
  const isOver = () => !readdirSync(join(path, '.git')).some((name) => name.startsWith('orvane-change-'))
  await vi.waitUntil(isOver, { timeout: 30_000 })
  expect(await status()).toBe('')
})

test('a commit whose hook outlives us is made, with what that has staged', async () => {
  const { repository, path, checkouts, status } = await openCheckout({ a: '1\n' })
  writeFiles(path, { a: '2\n' })
  await repository.git('add', 'a')
  const hook = join(path, '.git/hooks/pre-commit')
  const wait = 'while [ ! -e .git/go ]; do sleep 0.05; done'
  // The hook kills the process that started the commit, then waits for `.git/go`. Only after that
  // does it stage `3`, so the commit must contain `3`, not the `2` that was staged before.
  writeFiles(path, { '.git/hooks/pre-commit': `#!/bin/sh\nkill -9 $ORVANE_PID; ${wait}; echo 3 > a; git add a\n` })
  chmodSync(hook, 0o755)
  const killed = fork(killedCommit, [path], { stdio: 'ignore' })
  await once(killed, 'exit')
  await checkouts.finishChanges(path)
  // Git and its hook are still running although their starter is dead. Taking the lock away now
  // would let others change the index in the middle of the commit.
  expect(existsSync(join(path, '.git/index.lock'))).toBe(true)
  writeFiles(path, { '.git/go': '' })
  await vi.waitUntil(() => !existsSync(join(path, '.git/index.lock')), { timeout: 60_000 })
  expect([await repository.git('show', 'HEAD:a'), await status()]).toEqual(['3', ''])
})
