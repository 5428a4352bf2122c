/*
 * Measures in a browser how long a change of 3,000 files takes to its first coloured row, and how
 * long a frame takes while it scrolls. The files are committed with one text and then rewritten in
 * the working tree, and the first 200 of them get a review comment. `measure` opens a page of its
 * own for each run, either with the whole change or with the `bare` number of files. The medians
 * of three rounds are compared.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { codePage } from '../kit/code-page/page.tsx'
import { createRepository } from '../kit/repositories.ts'
import { openTerminalPages } from '../kit/terminal-pages.ts'
import type { Bench } from './bench.ts'
import { median } from './watched-browser.ts'

const fileCount = 3000
const commentCount = 200
const rounds = 3
const frames = 100

/**
 * Ten of the 300 lines hold the word, at the indexes 20, 50 and so on to 290. Two texts with the
 * same index but different words therefore differ in ten separate places.
 */
const textOf = (index: number, word: string) =>
  Array.from(
    { length: 300 },
    (_, line) => `export const value${line} = ${line % 30 === 20 ? `'${word}'` : index}\n`,
  ).join('')

/** A change of thousands of files opens and scrolls like one of a few. */
const bench: Bench = async () => {
  // Frames come as fast as they are drawn, not as the screen shows them.
  await using pages = await openTerminalPages('code-page', ['--disable-frame-rate-limit', '--disable-gpu-vsync'])
  // The zeros in front keep the order by name equal to the order by number, `src/0002.ts` before
  // `src/0010.ts`.
  const names = Array.from({ length: fileCount }, (_, index) => `src/${String(index).padStart(4, '0')}.ts`)
  using repository = await createRepository(
    Object.fromEntries(names.map((name, index) => [name, textOf(index, 'before')])),
  )
  // These texts stay uncommitted, so that the review with the scope `working` and `git diff` both
  // have 3,000 changed files to show.
  for (const [index, name] of names.entries()) writeFileSync(join(repository.path, name), textOf(index, 'after'))
  const { id } = await pages.requests.app.addRepo({ path: repository.path })
  await pages.requests.app.updateRepo(id, { trusted: true })
  const { id: taskId } = pages.root.db.createTask({ id: 'review', name: 'Review', prompt: '', worktrees: [] })
  for (const path of names.slice(0, commentCount)) {
    await pages.requests.app.createReviewItem({
      id: `comment:${path}`,
      taskId,
      kind: 'comment',
      homeKey: 'worktree',
      worktreeId: '',
      root: repository.path,
      path,
      side: 'additions',
      startLine: 21,
      endLine: 21,
      quoted: ["export const value20 = 'after'"],
      scope: 'working',
      body: 'Say why this is **after**, and not before.',
      originSessionId: null,
    })
  }

  const measure = async (bare?: number) => {
    const size = { width: 1280, height: 800, repository: repository.path, task: taskId }
    await using shown = await pages.open([], { ...size, ...(bare && { bare }) })
    // The inner function runs in the page and can't see the variables here, so the method's name
    // and its value travel as an argument.
    const call = <Answer>(name: 'firstColour' | 'scrollFrames', value: number) =>
      shown.page.evaluate(
        ([method, given]) => {
          const { codePage: calls } = window as unknown as { codePage: typeof codePage }
          return calls[method](given) as Promise<Answer>
        },
        [name, value] as const,
      )
    const opening = await call<number>('firstColour', 0)
    // The page with one file serves only as a yardstick for the opening, so its frame is never
    // read.
    if (bare === 1) return { opening, frame: 0 }
    // The first time, files are read on the way.
    await call<number>('scrollFrames', frames)
    return { opening, frame: await call<number>('scrollFrames', frames) }
  }
  const results: Record<'ours' | 'one' | 'ten', Awaited<ReturnType<typeof measure>>[]> = { ours: [], one: [], ten: [] }
  const counting: number[] = []
  for (let round = 0; round < rounds; round++) {
    results.ours.push(await measure())
    results.one.push(await measure(1))
    results.ten.push(await measure(10))
    // Counting the lines of the whole change is timed apart from the pages. Its median is added to
    // the median opening of one file, and the sum is the yardstick for the opening.
    const start = performance.now()
    await repository.git('diff', '--numstat')
    counting.push(performance.now() - start)
  }
  const middle = (name: keyof typeof results, what: 'opening' | 'frame') =>
    median(results[name].map((result) => result[what]))
  return [
    {
      what: 'opening a change of 3,000 files to its first coloured row, against counting its lines and drawing one file',
      ours: middle('ours', 'opening'),
      yardstick: median(counting) + middle('one', 'opening'),
      unit: 'ms',
      wanted: { atMost: 2 },
    },
    {
      what: 'a frame while scrolling it with 200 comments, against the bare renderer on 10 of its files',
      ours: middle('ours', 'frame'),
      yardstick: middle('ten', 'frame'),
      unit: 'ms',
      wanted: { atMost: 1.5 },
    },
  ]
}

export default bench
