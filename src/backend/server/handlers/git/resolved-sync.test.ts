/*
 * Runs branch updates on real repositories against a scripted model endpoint. openConflict starts
 * the endpoint, points the settings at it and returns run; a test then commits clashing changes,
 * leaves topic checked out and calls run. The endpoint sorts calls by purpose and counts them, so
 * scripted answers depend on the order of calls within a purpose, even across several runs of one
 * test. A prepared result changes the branch only once apply is called, and the tests compare
 * branches, status and stored reviews around that step.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SyncRunRequest } from '#common/git/branch-sync.ts'
import { writeFiles, type Files } from '#test/kit/folders.ts'
import { startModelEndpoint, type ModelAnswer, type ModelCall } from '#test/kit/model-endpoint.ts'
import { createSyncServiceForTools } from '../../git/branch-syncs.ts'
import { openGitPage } from './testing/git-page.ts'

type Purpose = 'text' | 'rename' | 'repair' | 'summary'

/**
 * The keys are words looked for in the first message of a call. Rewording a prompt so that its
 * words vanish breaks the sorting here.
 */
const purposes: Record<string, Purpose> = {
  'one thing only': 'rename',
  'the conflicts of one file': 'text',
  'You repair one file': 'repair',
  'You summarize': 'summary',
}

/** Opens the branch `topic` beside a `main` with which it conflicts. A model answers as each case says. */
async function openConflict(files: Files, answer: (purpose: Purpose, call: ModelCall, at: number) => ModelAnswer) {
  const page = await openGitPage(files)
  const counts: Partial<Record<Purpose, number>> = {}
  const model = await startModelEndpoint((call) => {
    // A prompt with none of the known words makes find return undefined, and reading [1] then
    // throws: an unknown kind of call cannot pass as a known one.
    const purpose = Object.entries(purposes).find(([words]) => call.messages[0]!.content!.includes(words))![1]
    counts[purpose] = (counts[purpose] ?? 0) + 1
    // The counter has already gone up, so the first call of a purpose gets at = 0 and can index a
    // list of answers directly.
    return answer(purpose, call, counts[purpose] - 1)
  })
  onTestFinished(() => model[Symbol.asyncDispose]())
  await page.app.setSetting('agents.modelEndpoint', JSON.stringify(model.address))
  await page.app.setSetting('agents.modelId', JSON.stringify('small'))
  const { sync } = page.connect('owner', 'test-page')
  // The params come last, so a case can override the defaults. Without a type the run is a rebase;
  // the merge test passes type: 'merge'.
  const run = (params: Partial<SyncRunRequest> = {}) => sync.run(page.path, { target: 'main', ai: true, ...params })
  return { ...page, sync, model, counts, run }
}

/**
 * Answers for a file with one conflict, hence the single markerIndex 0. The spread comes last, so
 * more can replace the confidence of 0.9.
 */
const decide = (content: string, more = {}) =>
  JSON.stringify({
    description: 'Keeps both.',
    confidence: 0.9,
    resolutions: [{ markerIndex: 0, strategy: 'merged', content, reason: 'Both are needed.' }],
    ...more,
  })

test('a rebase that stops three times ends prepared, and the reviewer sees what was written', async () => {
  const lines = (name: string) => ['', '1', '2', '3'].map((end) => `const ${name}${end} = true`)
  const both = [...lines('main'), ...lines('topic')]
  // Used in order by the text calls. cart.ts takes four: a tool call, an answer that still holds a
  // conflict marker, one that drops the lines of main, and one that keeps both sides. The fifth
  // settles y.md, which makes the count of 5 below.
  const answers: ModelAnswer[] = [
    { toolCalls: [{ name: 'read_file', arguments: { path: 'cart.ts', revision: 'theirs' } }] },
    decide(`<<<<<<< ours\n${both.join('\n')}`),
    decide(lines('topic').join('\n')),
    decide(both.join('\n')),
    decide('main\ntopic'),
  ]
  // Four shared lines let Git see a rename although the last line changes: for topic, 8 of 14
  // bytes stay the same, about 57%, above Git's default of 50%. The differing line is the fifth,
  // hence startLine 5 below.
  const note = (end: string) => `a\nb\nc\nd\n${end}\n`
  const { repository, path, run, sync, model, record, counts } = await openConflict(
    { 'cart.ts': 'const a = 1\n', 'old.ts': 'old\n', 'util.ts': 'export const util = 1\n', 'x.md': note('x') },
    (purpose, { messages }, at) => {
      if (purpose === 'text') return answers[at]!
      const [, path] = /<candidate side="ours"[^>]*>([^<]+)/.exec(messages[1]!.content!) ?? []
      // The first answer is a bare array without path or confidence, so two renames take three
      // calls. The later answers name the first candidate of the ours side, which in a rebase is
      // main: helpers.ts and y.md win.
      if (purpose === 'rename') return at === 0 ? '["helpers.ts"]' : JSON.stringify({ path, confidence: 0.8 })
      return 'Three files were resolved.'
    },
  )
  await repository.git('switch', '--quiet', '--create', 'topic')
  // The subject and a body line begin with #, which Git strips as comments in some cleanup modes.
  // The log checks at the end prove that the rebase keeps them.
  await repository.commit({ 'cart.ts': `const a = 1\n${lines('topic').join('\n')}\n` }, '#7 Cart\n\n# Why\nWell')
  await repository.commit({ 'old.ts': 'old\nnew\n' }, 'Old')
  // git mv only stages the move; the next commit records it together with the new text of z.md.
  await repository.git('mv', 'util.ts', 'tools.ts')
  await repository.git('mv', 'x.md', 'z.md')
  const move = await repository.commit({ 'z.md': note('topic') }, 'Move')
  await repository.git('switch', '--quiet', 'main')
  await repository.git('mv', 'util.ts', 'helpers.ts')
  await repository.git('mv', 'x.md', 'y.md')
  await repository.git('rm', '--quiet', 'old.ts')
  await repository.commit({ 'cart.ts': `const a = 1\n${lines('main').join('\n')}\n`, 'y.md': note('main') }, 'Main')
  await repository.git('switch', '--quiet', 'topic')
  // Recording has to begin before run, or the first events would be lost.
  const progress = record('sync-progress')

  const answer = await run()
  expect(answer).toMatchObject({ status: 'prepared' })
  expect(counts).toEqual({ text: 5, rename: 3, summary: 1 })
  expect(model.calls.map(({ messages }) => messages.at(-1)!.content).join('\n')).toContain('conflict marker')
  expect(answer).toMatchObject({
    resolutions: [
      { file: 'cart.ts', method: 'merged', confidence: 90, hunks: [{ startLine: 2, result: both.join('\n') }] },
      { file: 'old.ts', method: 'deleted', reviewHint: expect.stringContaining('were dropped with it') },
      { file: 'helpers.ts', confidence: 80, commit: { sha: move } },
      { file: 'y.md', confidence: 80, hunks: [{ startLine: 5, result: 'main\ntopic' }] },
    ],
    summary: { verdict: 'needs-review', prose: 'Three files were resolved.' },
  })
  // The first two stops have one file each. The third has two, and both start before either
  // completes, so they are resolved side by side.
  expect(progress.map((event) => event.type)).toEqual([
    ...Array(2).fill(['conflict-stop', 'resolution-start', 'resolution-complete']).flat(),
    'conflict-stop',
    ...Array(2).fill('resolution-start'),
    ...Array(2).fill('resolution-complete'),
    'operation-complete',
  ])
  // The result is only prepared: the checkout stays clean until apply.
  expect(await repository.git('status', '--porcelain')).toBe('')
  const { resolutions, summary } = answer
  expect(await sync.review(path)).toEqual({ resolutions, summary })
  await sync.apply(path, 'topic', answer.resultSha)
  expect(await repository.git('ls-files')).toBe('cart.ts\nhelpers.ts\ny.md')
  expect(await repository.git('show', 'topic:cart.ts')).toBe(`const a = 1\n${both.join('\n')}`)
  expect(await repository.git('show', 'topic:y.md')).toBe(note('main\ntopic').trimEnd())
  // The commit Old changed just a file that main deleted, so nothing of it remains and it drops
  // out. That makes topic~ the Cart commit in the next check.
  expect(await repository.git('log', '--format=%s', 'main..')).toBe('Move\n#7 Cart')
  expect(await repository.git('log', '-1', '--format=%b', 'topic~')).toBe('# Why\nWell\n')
  await sync.abort(path)
  expect(await sync.review(path)).toBeNull()
})

/** Gives the same files different texts on both branches. */
async function changeBoth({ repository }: Awaited<ReturnType<typeof openConflict>>, topic: Files, main: Files) {
  // topic branches off before main gets its commit, so both changes start from the same parent and
  // clash. The last switch matters too, because run updates the branch that is checked out.
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit(topic, 'Topic')
  await repository.git('switch', '--quiet', 'main')
  await repository.commit(main, 'Main')
  await repository.git('switch', '--quiet', 'topic')
}

test('a merge that loses a function still in use is mended, and a worse fix is thrown away', async () => {
  // The rate stands in both lines, so two different rates put the whole file into one conflict.
  const lib = (rate: number) => `export const rate = ${rate}\nexport const total = (n: number) => n * rate + ${rate}\n`
  const edit = (line: number, anchor: string, content: string) =>
    JSON.stringify({ edits: [{ kind: 'replace', startLine: line, endLine: line, anchor, content }] })
  const opened = await openConflict(
    { 'lib.ts': lib(1), 'app.ts': "import { total } from './lib.ts'\ntotal(1)\n", 'notes.txt': 'a\r\n' },
    (purpose, call, at) => {
      if (purpose === 'repair')
        return [
          edit(1, 'export const rate = 2', 'export const ( {'),
          edit(2, 'export const rate = 3', 'export const total = (n: number) => n * rate'),
        ][at]!
      if (purpose !== 'text') return ''
      // The files may be asked about in any order, so the answer goes by the file name at the end
      // of the last message and not by the count.
      const isNotes = call.messages.at(-1)!.content!.endsWith('"notes.txt".')
      return decide(isNotes ? 'b\nc\n' : 'export const rate = 2\nexport const rate = 3')
    },
  )
  const { repository, path, run, sync, counts, lines } = opened
  await changeBoth(opened, { 'lib.ts': lib(2), 'notes.txt': 'b\r\n' }, { 'lib.ts': lib(3), 'notes.txt': 'c\r\n' })

  const answer = await run({ type: 'merge' })
  const mended = 'export const rate = 2\nexport const total = (n: number) => n * rate'
  // A block of 7 lines is three marker lines plus two lines from each side. The confidence falls
  // from the model's 90 to 75 after the repair. The LF answer for notes.txt gets the file's CRLF
  // endings, and its final line break is not doubled.
  expect(answer).toMatchObject({
    status: 'prepared',
    resolutions: [
      { file: 'lib.ts', method: 'ai', confidence: 75, hunks: [{ startLine: 1, blockLength: 7, result: mended }] },
      { file: 'notes.txt', hunks: [{ result: 'b\r\nc\r' }] },
    ],
  })
  expect(counts.repair).toBe(2)
  expect(JSON.stringify(lines)).toContain('left the file with more findings than before')
  await sync.apply(path)
  expect(await repository.git('show', 'topic:lib.ts')).toBe(mended)
  expect(readFileSync(join(path, 'notes.txt'), 'utf8')).toBe('b\r\nc\r\n')
})

test('what is no text that both sides can share is left, and says why', async () => {
  const pointer = (oid: string) => `version https://git-lfs.github.com/spec/v1\noid sha256:${oid}\nsize 9\n`
  // Four obstacles: bytes that are no valid UTF-8, a NUL byte, text that itself looks like a
  // conflict marker, and Git LFS pointers, which are text but stand for other content.
  const files = { 'latin.txt': 'a\n', 'image.png': 'a\0', 'doc.md': 'a\n', film: pointer('a') }
  const opened = await openConflict(files, () => '')
  const { repository, path, run, counts } = opened
  await changeBoth(
    opened,
    {
      'latin.txt': Buffer.from('caf\xe9\n', 'latin1'),
      'image.png': 'b\0',
      'doc.md': '<<<<<<< x\n',
      film: pointer('b'),
    },
    { 'latin.txt': Buffer.from('th\xe9\n', 'latin1'), 'image.png': 'c\0', 'doc.md': 'c\n', film: pointer('c') },
  )
  expect(await run()).toMatchObject({
    status: 'failed',
    unresolvedFiles: expect.arrayContaining([
      { file: 'latin.txt', reason: 'unmergeable' },
      { file: 'image.png', reason: 'unmergeable' },
      { file: 'doc.md', reason: 'unreadable' },
      { file: 'film', reason: 'unmergeable' },
    ]),
  })
  // No call was counted, so these files are turned down before the model is asked. The failed run
  // also leaves no changes and no worktree of its own.
  expect(counts).toEqual({})
  expect([
    await repository.git('status', '--porcelain'),
    existsSync(join(path, '.git/sync-tools-worktrees/topic')),
  ]).toEqual(['', false])
})

test('a model that refuses, talks or hangs costs the person nothing, and the next run works', async () => {
  // One list serves four runs. The first run meets the refusal at index 0, the second uses up the
  // five talkative answers, the third hangs at index 6 and the fourth gets a usable answer at
  // index 7.
  const answers: ModelAnswer[] = [
    { status: 401, body: { error: { message: 'No such key' } } },
    ...Array<string>(5).fill('I would keep both.'),
    { hang: true },
    decide('b\nc'),
  ]
  const opened = await openConflict({ a: 'a\n' }, (purpose, _call, at) =>
    purpose === 'text' ? answers[at]! : { hang: true },
  )
  const { repository, path, run, sync, counts, record } = opened
  await changeBoth(opened, { a: 'b\n' }, { a: 'c\n' })
  // An untracked file makes the status non-empty, so comparing the facts also shows that the
  // person's own file is still there.
  writeFiles(path, { mine: 'new' })
  const facts = () => Promise.all([repository.git('show-ref', '--heads'), repository.git('status', '--porcelain')])
  const before = await facts()
  const detailOf = async () => {
    const { status, unresolvedFiles: [left] = [] } = await run()
    return [status, left?.reason === 'unresolved' && left.detail]
  }
  expect(await detailOf()).toEqual(['failed', 'The model endpoint refused the request: No such key'])
  expect(await detailOf()).toEqual(['failed', expect.stringContaining('gave no answer that holds')])
  // Not awaited, since the model never answers this call. The seventh text call proves that the
  // run has reached the hanging answer before stop is called.
  const stopped = run()
  await vi.waitFor(() => expect(counts.text).toBe(7), 60_000)
  await sync.stop(path)
  expect(await stopped).toMatchObject({ status: 'stopped' })
  expect(await facts()).toEqual(before)

  // Only the words about the result are missing; a stop there still drops it.
  const progress = record('sync-progress')
  const last = run()
  // The earlier runs ended before any summary, so a count of 1 belongs to this run. Its conflict
  // is already resolved, yet stop still gives stopped and leaves the branches as they were.
  await vi.waitFor(() => expect(counts.summary).toBe(1), 60_000)
  expect(progress.map(({ type }) => type)).toContain('resolution-complete')
  await sync.stop(path)
  expect([await last, await sync.status(path), await facts()]).toMatchObject([
    { status: 'stopped' },
    { state: 'idle' },
    before,
  ])
})

test('a commit of which nothing is left is dropped, and the reviewer is led to where it would be', async () => {
  // In a rebase ours is the side of main, so this choice throws away the whole change of the
  // commit Topic.
  const opened = await openConflict({ a: 'a\n' }, () => JSON.stringify({ fileStrategy: 'ours', confidence: 0.5 }))
  const { repository, path, run, sync } = opened
  await changeBoth(opened, { a: 'b\n' }, { a: 'c\n' })
  // A second commit without a conflict shows that dropping the first does not end the rebase: Kept
  // alone remains on top of main.
  await repository.commit({ kept: '' }, 'Kept')
  // With this setting Git would normally record conflicts and their resolutions in .git/rr-cache,
  // which the last check expects not to exist.
  await repository.git('config', 'rerere.enabled', 'true')
  const main = await repository.git('rev-parse', 'main')
  // Topic has no commit in the result, so the reviewer is pointed to main, where the chosen text
  // of a stands. The confidence of 0.5 becomes 50 and asks for a review.
  expect(await run()).toMatchObject({
    status: 'prepared',
    confidence: 50,
    resolutions: [{ method: 'take-ours', versions: { result: { sha: main, path: 'a' } } }],
    summary: { verdict: 'needs-review', needsReview: [{ file: 'a', reason: 'Only 50% sure.' }] },
  })
  await sync.apply(path)
  expect(await repository.git('log', '--format=%s', 'main..')).toBe('Kept')
  // What the model decided is not the person's habit.
  expect(existsSync(join(path, '.git/rr-cache'))).toBe(false)
})

test('files follow their folder to its new name, and a deleted one is traced through its renaming', async () => {
  // Five common lines keep an edited file recognisable after its move: 10 of 17 bytes are shared
  // when the last line becomes edited, about 59%.
  const lines = (...texts: string[]) => ['1', '2', '3', '4', '5', ...texts, ''].join('\n')
  const files = { 'lib/a': lines('a'), 'lib/b': lines('b'), moved: lines('moved'), gone: lines('gone') }
  const { repository, path, run, sync, counts } = await openConflict(files, () => '')
  await repository.git('switch', '--quiet', '--create', 'topic')
  // Topic moves a file into lib while main renames lib to core, so the file has to follow into
  // core. The new lib/new.png takes the same way, though main never had it.
  await repository.git('mv', 'moved', 'lib/moved')
  await repository.git('mv', 'gone', 'later')
  await repository.commit({ 'lib/new.png': '\0', 'lib/moved': lines('edited'), later: lines('edited') }, 'Topic')
  await repository.git('switch', '--quiet', 'main')
  await repository.git('mv', 'lib', 'core')
  await repository.git('rm', '--quiet', 'gone')
  await repository.commit({}, 'Tidy up')
  await repository.git('switch', '--quiet', 'topic')

  const { resolutions } = await run()
  expect(resolutions).toMatchObject([
    { file: 'core/moved', method: 'mechanical', confidence: 100 },
    { file: 'core/new.png', method: 'mechanical' },
    { file: 'later', method: 'deleted', reviewHint: expect.stringMatching(/removed this file in \w+ "Tidy up"/) },
  ])
  // No text or rename call was made: Git's own rename detection suffices here, and the model only
  // writes the summary.
  expect(counts).toEqual({ summary: 1 })
  await sync.apply(path)
  expect(await repository.git('ls-files')).toBe('core/a\ncore/b\ncore/moved\ncore/new.png')
  expect(await repository.git('show', 'topic:core/moved')).toBe(lines('edited').trimEnd())
})

test('an update that an agent may apply at once waits for a review where the model was unsure', async () => {
  const opened = await openConflict({ a: 'a\n' }, (purpose, _call, at) =>
    purpose === 'text' ? decide('b\nc', { confidence: at === 0 ? 0.5 : 0.9 }) : '',
  )
  const { root, repository, path } = opened
  await changeBoth(opened, { a: 'b\n' }, { a: 'c\n' })
  // Kept to prove that the unsure first update leaves the branch where it was, despite autoApply.
  const tip = await repository.git('rev-parse', 'topic')
  // Each call starts a new run with the same options. The second asks the model again instead of
  // reusing the prepared result, gets 0.9 where the first got 0.5, and is therefore applied at
  // once.
  const update = () =>
    createSyncServiceForTools(root)(path).run({
      type: 'merge',
      onto: 'main',
      autoApply: true,
      pushAfterUpdate: false,
      guidance: undefined,
    })
  expect(await update()).toMatchObject({
    status: 'prepared',
    applied: false,
    hint: expect.stringContaining('sync_apply'),
    runSummary: { needsReview: [{ file: 'a', reason: 'Only 50% sure.' }] },
  })
  expect(await repository.git('rev-parse', 'topic')).toBe(tip)
  expect(await update()).toMatchObject({ status: 'synced', applied: true })
  expect(await repository.git('show', 'topic:a')).toBe('b\nc')
})
