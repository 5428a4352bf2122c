/*
 * Runs the composing service on a real git repository, with a local endpoint in the model's place
 * that gives prepared answers. The tests compare refs, history and working directory before and
 * after, to show what splitting, composing and undoing change. They also cover a branch switch in
 * the middle of a request and answers that cannot be used, after which the refs must be as before.
 */
import { execFileSync } from 'node:child_process'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openGitPage } from '../handlers/git/testing/git-page.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { startModelEndpoint, type ModelAnswer } from '#test/kit/model-endpoint.ts'

vi.setConfig({ testTimeout: 300_000 })

const output = (value: object) => `<output>${JSON.stringify(value)}</output>`

/**
 * Takes a function, not a value, because it is called for each request: a test can change its
 * answer between steps or do something while the service waits.
 */
async function openComposing(answer: () => ModelAnswer) {
  const page = await openGitPage({ a: '1\n' })
  const model = await startModelEndpoint(answer)
  onTestFinished(() => model[Symbol.asyncDispose]())
  // Settings are stored as JSON text, so even a plain string is encoded.
  await page.app.setSetting('agents.modelEndpoint', JSON.stringify(model.address))
  await page.app.setSetting('agents.modelId', JSON.stringify('small'))
  await page.app.setModelKey('the-key')
  return { ...page, model, service: page.root.compositions.open(page.path) }
}

/**
 * The base request, which tests spread and override where they need to.
 */
const wish = {
  source: undefined,
  from: undefined,
  withChanges: false,
  target: undefined,
  keepOriginal: true,
  exclude: [],
  instructions: undefined,
  depth: 'quick',
} as const

test('a branch is split into a stack of two, and commits are regrouped with the changes on top of them', async () => {
  let answer: object = {}
  const { repository, path, service } = await openComposing(() => output(answer))
  await repository.git('switch', '--quiet', '--create', 'topic')
  const first = await repository.commit({ b: '1\n' }, 'First')
  const second = await repository.commit({ c: '1\n' }, 'Second')
  // Left uncommitted, to show that a split does not touch changes in the working directory.
  writeFiles(path, { a: 'edited\n' })

  const part = (branchName: string, id: string) => ({ branchName, title: '', description: '', commitIds: [id] })
  // Commit ids count from the oldest: 'commit-1' is First and 'commit-2' is Second.
  answer = { partitions: [part('topic', 'commit-1'), part('upper', 'commit-2')] }
  const split = (await service.split({ branchName: 'upper', baseBranch: 'main', instructions: 'c' })) as {
    undoId: string
  }
  // No commit is rewritten. 'topic' moves back to First, 'upper' points at Second, and the edit of
  // 'a' is still there.
  expect([await repository.git('rev-parse', 'topic', 'upper'), await repository.git('status', '--porcelain')]).toEqual([
    `${first}\n${second}`,
    ' M a',
  ])
  // HEAD follows the top of the stack, so the files checked out remain those of Second.
  expect(await repository.git('branch', '--show-current')).toBe('upper')
  await service.undo(split.undoId, false)
  // Undoing puts 'topic' back on Second, checks it out and removes 'upper'.
  expect([
    await repository.git('rev-parse', 'HEAD', 'topic'),
    await repository.git('branch', '--list', 'upper'),
  ]).toEqual([`${second}\n${second}`, ''])

  const commit = (id: string, hunks: number[]) => ({ id, message: `Do ${id}`, explanation: '', hunks })
  const branch = { id: 'default', name: '', title: '', description: '' }
  answer = { branches: [{ ...branch, commits: [commit('some', [0])] }] }
  writeFiles(path, { 'made/by/tool': '' })
  // The excluded folder stays out of the hunks, so hunk 0 is the edit of 'a'. The folder is still
  // untracked afterwards.
  await service.compose({ ...wish, exclude: ['made'] })
  expect(await repository.git('status', '--porcelain')).toBe('?? made/')
  // Takes back the commit just made but keeps its edit in the working directory, ready for the
  // next compose.
  await repository.git('reset', '--quiet', 'HEAD~')
  await repository.git('clean', '--quiet', '-df')
  // Three hunks are expected: the edit of 'a' and the new files 'b' and 'c'.
  answer = { branches: [{ ...branch, commits: [commit('edit', [0]), commit('rest', [1, 2])] }] }
  await service.compose({ ...wish, from: first, withChanges: true })
  // The range includes the commit given as 'from': First and Second are both replaced. The log
  // lists the newest first, so 'edit' was committed before 'rest'.
  expect(await repository.git('log', '--format=%s', 'main..topic')).toBe('Do rest\nDo edit')
  expect(await repository.git('status', '--porcelain', '--branch')).toBe('## topic')
})

test('a split leaves HEAD alone when another branch was checked out while the model was asked', async () => {
  const part = (branchName: string, id: string) => ({ branchName, title: '', description: '', commitIds: [id] })
  const { repository, service } = await openComposing(() => {
    // Runs while the service waits for its answer, so HEAD is on another branch by the time the
    // split would be applied.
    execFileSync('git', ['switch', '--quiet', 'main'], { cwd: repository.path })
    return output({ partitions: [part('topic', 'commit-1'), part('upper', 'commit-2')] })
  })
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit({ b: '1\n' }, 'First')
  await repository.commit({ c: '1\n' }, 'Second')
  // Lists every ref with its commit, so a branch that was added, moved or deleted would show up in
  // the comparison.
  const before = await repository.git('for-each-ref')
  const split = service.split({ branchName: 'upper', baseBranch: 'main', instructions: undefined })
  await expect(split).rejects.toThrow('HEAD changed from')
  expect([await repository.git('for-each-ref'), await repository.git('status', '--porcelain', '--branch')]).toEqual([
    before,
    '## main',
  ])
})

// Prose is asked for again until the tries run out, while a refusal ends with the endpoint's own
// message. That message repeats the key, which must come out as '[key]'.
test.each<{ name: string; answer: ModelAnswer; says: string }>([
  { name: 'prose', answer: 'Happy to help!', says: "no usable answer to the step 'group' in 4 tries" },
  {
    name: 'a refusal',
    answer: { status: 401, body: { error: { message: 'bad key the-key' } } },
    says: 'refused the request: bad key [key]',
  },
])('$name of a model changes nothing, and the key is in no log', async ({ answer, says }) => {
  const { repository, path, service, lines } = await openComposing(() => answer)
  writeFiles(path, { a: '2\n' })
  const state = () => repository.git('for-each-ref')
  const before = await state()
  await expect(service.compose(wish)).rejects.toThrow(says)
  // Valid JSON is not enough: a payload without the rest of a composition is turned down before
  // anything is applied.
  await expect(service.apply('{"source":{"type":"workdir"}}')).rejects.toThrow('That is no composition')
  expect([await state(), await repository.git('status', '--porcelain')]).toEqual([before, ' M a'])
  expect(JSON.stringify(lines)).not.toContain('the-key')
})
