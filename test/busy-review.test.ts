/*
 * Two loops work on one real repository at the same time: one runs plain git and file writes, the
 * other goes through the page's git calls until saving, staging, committing and discarding have
 * each succeeded once. They share the list of written words and the flag that ends the first loop.
 * Afterwards the test looks for lost words, compares commits with what was shown before them, and
 * checks that a comment still lies on its own line.
 */
import { execFile } from 'node:child_process'
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { editHash } from '#common/git/file-contents.ts'
import type { SeenFile } from '#common/git/seen-files.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { openGitPage, outcomeOf } from '#backend/server/handlers/git/testing/git-page.ts'

/** How slow agent and person are, in units of how long git has just taken, so that a busy machine slows both. */
const pace = { write: 3, git: 40 }
/**
 * Both loops write into these, the agent at the end of a file and the person right below its first
 * line.
 */
const shared = ['a.md', 'b.md', 'c.md']
const codeLines = (above: number) => [
  ...Array.from({ length: above }, (_, line) => `// above ${line}`),
  '// first',
  'return null',
  '// second',
  'return null',
]

test('an agent edits, stages, renames and commits without a pause beside a person who does the same', async () => {
  const { git, app, repository, path } = await openGitPage({
    ...Object.fromEntries(shared.map((name) => [name, 'top\n\nend\n'])),
    'code-0.ts': codeLines(0).join('\n'),
  })
  const read = (name: string) => readFileSync(join(path, name), 'utf8')
  const run = (...args: string[]) => promisify(execFile)('git', args, { cwd: path })
  const written: string[] = []
  let [isOver, renames] = [false, 0]

  async function agent() {
    let [turn, restsUntil, gitMs] = [0, 0, 10]
    for (let step = 0; !isOver; step++) {
      const word = `agent-${step}`
      // One file stays for three git commands: turns 0 to 2 take a.md, 3 to 5 b.md, 6 to 8 c.md,
      // and 9 starts again.
      const file = shared[Math.floor(turn / 3) % shared.length]!
      appendFileSync(join(path, file), `${word}\n`)
      written.push(word)
      writeFileSync(join(path, `code-${renames}.ts`), codeLines(step).join('\n'))
      await sleep(pace.write * gitMs)
      const startedAt = performance.now()
      // Writing goes on while git rests. If git took 20 ms, the agent writes about every 60 ms and
      // runs git again no sooner than 800 ms after the last start.
      if (startedAt < restsUntil) continue
      const names = [`code-${renames}.ts`, `code-${renames + 1}.ts`]
      const work = [
        ['add', file],
        ['mv', ...names],
        ['commit', '--quiet', '-m', 'Agent'],
      ][turn++ % 3]!
      // The index is locked while the person stages or commits, and there may be nothing to commit.
      await run(...work).catch(() => {})
      // A move may have failed on a locked index. Counting it all the same would make the next
      // write create a second code file.
      if (existsSync(join(path, names[1]!))) renames++
      gitMs = performance.now() - startedAt
      restsUntil = startedAt + pace.git * gitMs
    }
  }

  const task = await app.createTask('Busy', 'Look busy')
  await app.createReviewItem({
    id: 'twin',
    taskId: task.id,
    kind: 'comment',
    homeKey: 'worktree',
    worktreeId: '',
    root: path,
    path: 'code-0.ts',
    side: 'additions',
    startLine: 4,
    endLine: 4,
    quoted: ['return null'],
    scope: 'working',
    body: 'Why?',
    originSessionId: null,
  })

  /** What git shows of the files that both write into, and what it says. */
  async function review() {
    const { readAt: at, staged } = await git.status(path)
    const diffs = await git.diffFiles(path, { source: { kind: 'working' }, files: shared.map((name) => [name]) })
    const files = diffs.flatMap((diff) => diff.files)
    return { at, staged, files, seen: files.map((file): SeenFile => ({ path: file.path, working: file.id })) }
  }

  const outcomes: Record<string, unknown[]> = { stage: [], commit: [], discard: [], save: [] }
  const discarded: string[] = []
  const commits: { made: string[]; seen: string[] }[] = []
  async function person() {
    // A refusal is no failure here, since the other side may have been quicker. The rounds end
    // once each kind of action has been accepted at least once.
    const isDone = () => Object.values(outcomes).every((each) => each.includes('ok'))
    for (let round = 0; !isDone(); round++) {
      const file = shared[round % shared.length]!
      const before = read(file)
      const word = `person-${round}`
      const text = before.replace('top\n', `top\n${word}\n`)
      const save = { path: file, text, expectedHash: editHash(before), base: before }
      const saved = await outcomeOf(git.writeWorktreeFile(path, save))
      outcomes.save!.push(saved)
      if (saved === 'ok') written.push(word)

      const shown = await review()
      outcomes.stage!.push(await outcomeOf(git.stage(path, [file], shown.seen)))
      // The agent may have staged something too, so the commit is told of all that is staged now,
      // not just of this round's file.
      const { staged } = await git.status(path)
      const expected = { stagedPaths: staged.map((each) => each.path), files: staged }
      const message = `Person ${round}`
      const committed = await outcomeOf(git.commit(path, message, { expected }))
      outcomes.commit!.push(committed)
      if (committed === 'ok') {
        // The agent may have committed since, so HEAD could be another commit. The anchors keep
        // "Person 1" from matching "Person 10".
        const [commit] = (await run('log', '--format=%H', `--grep=^${message}$`)).stdout.split('\n')
        const { stdout } = await run('diff-tree', '-r', '--no-commit-id', '--no-renames', commit!)
        const made = stdout.split('\n').flatMap((line) => {
          // A raw line reads ":oldmode newmode oldid newid kind", then a tab and the path, so the
          // second and fourth parts are the new mode and blob. The empty last line has no mode and
          // drops out.
          const [, mode, , id, kind] = line.split(/[ \t]/)
          return mode && kind !== 'D' ? [`${mode} ${id}`] : []
        })
        commits.push({ made: made.toSorted(), seen: staged.flatMap((each) => each.staged ?? []).toSorted() })
      }

      const last = await review()
      const target = last.files.at(0)
      if (!target) continue
      const outcome = await outcomeOf(
        git.discard(path, [target.path], { kind: 'unstaged', seen: { at: last.at, files: last.seen } }),
      )
      outcomes.discard!.push(outcome)
      // Words in hunks that were thrown away on purpose may be missing at the end.
      if (outcome === 'ok') discarded.push(...target.hunks.flatMap(({ body }) => body.match(/\w+-\d+/g) ?? []))
    }
    isOver = true
  }
  await Promise.all([agent(), person()])

  for (const { made, seen } of commits) expect(made).toEqual(seen)
  const findLost = async () => {
    const everything = [
      ...shared.map(read),
      (await run('log', '--all', '--patch', '--format=')).stdout,
      (await run('diff', '--cached')).stdout,
    ].join('\n')
    const known = new Set([...(everything.match(/\w+-\d+/g) ?? []), ...discarded])
    return written.filter((word) => !known.has(word))
  }
  // What was written while a file was replaced is brought along a moment later.
  await expect.poll(findLost, { timeout: 10_000 }).toEqual([])
  const [comment] = await app.listReviewItems(task.id)
  const lines = read(comment!.path).split('\n')
  // The line above is compared too, since "return null" by itself would also match the wrong twin.
  expect(lines.slice(comment!.startLine - 2, comment!.startLine)).toEqual(['// second', 'return null'])
  expect(await repository.git('fsck', '--no-dangling')).toBe('')
})
