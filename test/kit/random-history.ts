/*
 * Plays out a seeded random run of git work on `main` and `topic`, and keeps its own account of
 * which commits of `topic` have landed on `main`. A loop draws a branch for each try, and
 * `onTopic` or `onMain` then draws an action by comparing a random number with rising thresholds.
 * The draws share one generator, so an added or moved `next()` call changes the history behind a
 * seed. A try that comes to nothing gives undefined and isn't counted as a step.
 */
import { execFile } from 'node:child_process'
import { devNull } from 'node:os'
import { promisify } from 'node:util'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from './folders.ts'
import type { TestRepository } from './repositories.ts'

const run = promisify(execFile)

/** Random numbers from 0 up to 1, the same for the same seed. */
export function seededNumbers(seed: number): () => number {
  let state = seed
  return () => {
    // `| 0` and `Math.imul` keep the state and the products within 32 bits. The last `>>> 0` makes
    // the result unsigned, so that dividing by 2 ** 32 gives at least 0 and less than 1.
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/**
 * `landed` need not lie within `own`: a real merge of `topic` takes its commits out of
 * `main..topic`, while they stay in `landed`.
 */
export interface RandomHistory {
  /** What was done, one line a step. */
  steps: string[]
  /** The commits of `topic` that `main` lacks, without merges. */
  own: ReadonlySet<string>
  /** Commits that `main` has got as others, and not taken back since. */
  landed: ReadonlySet<string>
  /** `main` has taken back some of what came from `topic`. */
  hasReverted: boolean
}

const linesPerFile = 16

/** Two people at work, on `main` and on `topic`, with a minute between their commits. */
export async function makeRandomHistory(
  { path }: TestRepository,
  seed: number,
  { steps: count = 12 }: { steps?: number } = {},
): Promise<RandomHistory> {
  const next = seededNumbers(seed)
  // An empty list gives index 0 and so undefined, but still uses up a random number.
  const pick = <Item>(items: readonly Item[]): Item | undefined => items[Math.floor(next() * items.length)]
  let time = 1_600_000_000
  let word = 0
  const steps: string[] = []
  const landed = new Set<string>()
  let hasReverted = false

  async function git(...args: string[]): Promise<string> {
    const date = `${time} +0000`
    const env = {
      ...process.env,
      GIT_CONFIG_GLOBAL: devNull,
      GIT_CONFIG_NOSYSTEM: '1',
      GIT_EDITOR: 'true',
      GIT_AUTHOR_DATE: date,
      GIT_COMMITTER_DATE: date,
    }
    return (await run('git', args, { cwd: path, env })).stdout.trimEnd()
  }
  const list = async (...args: string[]) => (await git(...args)).split('\n').filter(Boolean)
  /** False, and nothing is left of it, where it runs into a conflict or has nothing to do. */
  const attempt = async (...args: string[]) => {
    const before = await git('rev-parse', 'HEAD')
    const isDone = await git(...args).then(
      () => true,
      () => false,
    )
    if (!isDone) {
      // A squash that runs into a conflict leaves no merge that `--abort` could end, so a failure
      // here is ignored and the hard reset cleans up.
      await git(args[0]!, '--abort').catch(() => {})
      await git('reset', '--quiet', '--hard', before)
    }
    return isDone
  }

  async function changeFiles(): Promise<string> {
    const files = (await list('ls-files')).filter((file) => file !== 'README.md')
    const file = pick(files)
    const kind = next()
    const text = `word ${++word}`
    if (!file || kind < 0.2) {
      const name = `${pick(['a', 'b', 'folder/c', 'folder/d'])}-${word}`
      writeFiles(path, { [name]: Array.from({ length: linesPerFile }, (_, at) => `${name} ${at}\n`).join('') })
      return `add ${name}`
    }
    if (kind < 0.27) {
      rmSync(join(path, file))
      return `remove ${file}`
    }
    if (kind < 0.35) {
      await git('mv', file, `${file}-moved`)
      return `rename ${file}`
    }
    const lines = (await git('show', `HEAD:${file}`)).split('\n')
    const at = Math.floor(next() * lines.length)
    lines[at] = text
    writeFiles(path, { [file]: `${lines.join('\n')}\n` })
    return `change ${file}:${at + 1}`
  }

  async function commitChange(): Promise<string> {
    const what = await changeFiles()
    await git('add', '--all')
    await git('commit', '--quiet', '--allow-empty', '-m', what)
    return what
  }

  /** The commits of `topic` in which somebody did something, the newest first. */
  const listOwn = () => list('rev-list', '--no-merges', 'main..topic')

  /** What has landed, by the commit of `main` that has it. */
  const landings = new Map<string, string[]>()

  const onTopic = async (): Promise<string | undefined> => {
    const kind = next()
    if (kind < 0.15) {
      const own = pick(await listOwn())
      return own && (await attempt('revert', '--no-edit', own)) ? `revert ${own.slice(0, 7)}` : undefined
    }
    if (kind < 0.27) return (await attempt('merge', '--quiet', '--no-edit', 'main')) ? 'merge main' : undefined
    return commitChange()
  }

  const onMain = async (): Promise<string | undefined> => {
    const kind = next()
    const own = await listOwn()
    const land = async (shas: string[]) => {
      landings.set(await git('rev-parse', 'HEAD'), shas)
      for (const sha of shas) landed.add(sha)
    }
    // Where `topic` has no commits of its own, a draw below 0.3 falls through to the pick, which
    // finds nothing and gives undefined.
    if (kind < 0.2 && own.length > 0) {
      const before = await git('rev-parse', 'HEAD')
      if (!(await attempt('merge', '--quiet', '--squash', 'topic'))) return undefined
      // `main` may already have the changes under other hashes. The squash then stages nothing,
      // and a commit would fail.
      if ((await list('status', '--porcelain')).length === 0) return undefined
      await git('commit', '--quiet', '-m', 'Squashed')
      if ((await git('rev-parse', 'HEAD')) === before) return undefined
      await land(own)
      return `squash ${own.length}`
    }
    if (kind < 0.3 && own.length > 0) {
      // As hosts do: one after another, and all or nothing.
      const before = await git('rev-parse', 'HEAD')
      // `git cherry` lists the oldest commit first and marks with `+` those without an equal patch
      // on `main`. The hash starts after the mark and a space.
      const missing = (await list('cherry', 'HEAD', 'topic')).flatMap((line) => (line[0] === '+' ? line.slice(2) : []))
      for (const sha of missing) {
        if (await attempt('cherry-pick', sha)) continue
        // `attempt` has undone just the pick that failed; this also drops the copies made before
        // it.
        await git('reset', '--quiet', '--hard', before)
        return undefined
      }
      if (missing.length === 0) return undefined
      // The oldest comes first here too, so the copy at an index belongs to the missing commit at
      // the same index, and each copy can be reverted alone.
      const copies = await list('rev-list', '--reverse', `${before}..HEAD`)
      copies.forEach((copy, at) => landings.set(copy, [missing[at]!]))
      for (const sha of own) landed.add(sha)
      return `rebase-merge ${missing.length}`
    }
    if (kind < 0.36) {
      const sha = pick(own)
      if (!sha || landed.has(sha) || !(await attempt('cherry-pick', sha))) return undefined
      await land([sha])
      return `pick ${sha.slice(0, 7)}`
    }
    // This merge isn't entered in `landings`, which keeps it from being drawn for a revert: git
    // refuses to revert a merge unless told which parent to keep.
    if (kind < 0.4)
      return (await attempt('merge', '--quiet', '--no-ff', '--no-edit', 'topic')) ? 'merge topic' : undefined
    if (kind < 0.45) {
      const landing = pick([...landings.keys()])
      if (!landing || !(await attempt('revert', '--no-edit', landing))) return undefined
      hasReverted = true
      // The commits count as not landed again, so a later pick may take them, and the landing is
      // forgotten lest it be reverted twice.
      for (const sha of landings.get(landing)!) landed.delete(sha)
      landings.delete(landing)
      return `revert ${landing.slice(0, 7)}`
    }
    return commitChange()
  }

  for (const name of ['a', 'b', 'folder/c'])
    writeFiles(path, { [name]: Array.from({ length: linesPerFile }, (_, at) => `${name} ${at}\n`).join('') })
  await git('add', '--all')
  await git('commit', '--quiet', '-m', 'Files')
  await git('branch', 'topic')
  while (steps.length < count) {
    time += 60
    const branch = next() < 0.55 ? 'topic' : 'main'
    await git('switch', '--quiet', branch)
    const step = await (branch === 'topic' ? onTopic() : onMain())
    if (step) steps.push(`${branch}: ${step} -> ${await git('rev-parse', '--short=7', 'HEAD')}`)
  }
  await git('switch', '--quiet', 'main')
  return { steps, own: new Set(await listOwn()), landed, hasReverted }
}
