import { expect, onTestFinished, test } from 'vitest'
import type { SyncRunRequest } from '#common/git/branch-sync.ts'
import type { Files } from '#test/kit/folders.ts'
import { startModelEndpoint, type ModelAnswer, type ModelCall } from '#test/kit/model-endpoint.ts'
import { openGitPage } from './testing/git-page.ts'

type Purpose = 'text' | 'rename' | 'repair' | 'summary'

const purposes: Record<string, Purpose> = {
  'one thing only': 'rename',
  'the conflicts of one file': 'text',
  'You repair one file': 'repair',
  'You summarize': 'summary',
}

/** The branch `topic` is checked out beside a `main` that went another way, and a model answers as each case says. */
async function openConflict(files: Files, answer: (purpose: Purpose, call: ModelCall, at: number) => ModelAnswer) {
  const page = await openGitPage(files)
  const counts: Partial<Record<Purpose, number>> = {}
  const model = await startModelEndpoint((call) => {
    const purpose = Object.entries(purposes).find(([words]) => call.messages[0]!.content!.includes(words))![1]
    counts[purpose] = (counts[purpose] ?? 0) + 1
    return answer(purpose, call, counts[purpose] - 1)
  })
  onTestFinished(() => model[Symbol.asyncDispose]())
  await page.app.setSetting('agents.modelEndpoint', JSON.stringify(model.address))
  await page.app.setSetting('agents.modelId', JSON.stringify('small'))
  const { sync } = page.connect('owner', 'test-page')
  const run = (params: Partial<SyncRunRequest> = {}) => sync.run(page.path, { target: 'main', ai: true, ...params })
  return { ...page, sync, model, counts, run }
}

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
  const answers: ModelAnswer[] = [
    { toolCalls: [{ name: 'read_file', arguments: { path: 'cart.ts', revision: 'theirs' } }] },
    decide(`<<<<<<< ours\n${both.join('\n')}`),
    decide(lines('topic').join('\n')),
    decide(both.join('\n')),
  ]
  const { repository, path, run, sync, model, record, counts } = await openConflict(
    { 'cart.ts': 'const a = 1\n', 'old.ts': 'old\n', 'util.ts': 'export const util = 1\n' },
    (purpose, _call, at) => {
      if (purpose === 'text') return answers[at]!
      if (purpose === 'rename') return at === 0 ? '["helpers.ts"]' : '{"path": "helpers.ts", "confidence": 0.8}'
      return 'Three files were resolved.'
    },
  )
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit({ 'cart.ts': `const a = 1\n${lines('topic').join('\n')}\n` }, 'Cart')
  await repository.commit({ 'old.ts': 'old\nnew\n' }, 'Old')
  await repository.git('mv', 'util.ts', 'tools.ts')
  const move = await repository.commit({}, 'Move')
  await repository.git('switch', '--quiet', 'main')
  await repository.git('mv', 'util.ts', 'helpers.ts')
  await repository.git('rm', '--quiet', 'old.ts')
  await repository.commit({ 'cart.ts': `const a = 1\n${lines('main').join('\n')}\n` }, 'Main')
  await repository.git('switch', '--quiet', 'topic')
  const progress = record('sync-progress')

  const answer = await run()
  expect(answer).toMatchObject({ status: 'prepared' })
  expect(counts).toEqual({ text: 4, rename: 2, summary: 1 })
  expect(model.calls.map(({ messages }) => messages.at(-1)!.content).join('\n')).toContain('conflict marker')
  expect(answer).toMatchObject({
    resolutions: [
      { file: 'cart.ts', method: 'merged', confidence: 90, hunks: [{ startLine: 2, result: both.join('\n') }] },
      { file: 'old.ts', method: 'deleted', reviewHint: expect.stringContaining('were dropped with it') },
      { file: 'helpers.ts', confidence: 80, commit: { sha: move } },
    ],
    summary: { verdict: 'needs-review', prose: 'Three files were resolved.' },
  })
  expect(progress.map((event) => event.type)).toEqual([
    ...Array(3).fill(['conflict-stop', 'resolution-start', 'resolution-complete']).flat(),
    'operation-complete',
  ])
  expect(await repository.git('status', '--porcelain')).toBe('')
  await sync.apply(path, 'topic', answer.resultSha)
  expect(await repository.git('ls-files')).toBe('cart.ts\nhelpers.ts')
  expect(await repository.git('show', 'topic:cart.ts')).toBe(`const a = 1\n${both.join('\n')}`)
  expect(await repository.git('log', '--format=%s', 'main..')).toBe('Cart')
})
