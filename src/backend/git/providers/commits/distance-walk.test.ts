/*
 * Checks the walk over many tips against git's own count for each branch, on a generated history
 * in a real repository. The history goes in through `fast-import`, with one branch for each
 * commit, so tips lie before, after and beside the base. Both cases have more than 31 tips, so
 * with the base's bit the sets need a second 32-bit word.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { walkDistances } from './distance-walk.ts'

/** Each commit builds on one or two of the last few, so that lines of history part, cross and meet again. */
function writeHistory(commits: number, roots: readonly number[]): string {
  let seed = 1
  // The fixed seed gives the same history on each run.
  const upTo = (limit: number) => (seed = (seed * 48_271) % 0x7fff_ffff) % limit
  return Array.from({ length: commits }, (_, at) => {
    // Commit 5 picks from 4 down to 0, so a parent is always an earlier commit.
    const parents = roots.includes(at) ? [] : [at - 1 - upTo(Math.min(at, 9)), at - 1 - upTo(Math.min(at, 9))]
    const links = [...new Set(parents)].map((parent, order) => `${order ? 'merge' : 'from'} :${parent + 1}\n`)
    // Later commits get earlier dates, so order by date would contradict order by parentage.
    return `commit refs/heads/b${at}\nmark :${at + 1}\ncommitter A <a@b.c> ${1e9 - at} +0000\ndata 0\n${links.join('')}\n`
  }).join('')
}

test.each([
  { name: 'that grew from one commit', roots: [0], commits: 45 },
  { name: 'of which some share nothing', roots: [0, 25], commits: 40 },
])('one walk counts like git itself for branches $name', async ({ roots, commits }) => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  execFileSync('git', ['fast-import', '--quiet'], { cwd: repository.path, input: writeHistory(commits, roots) })
  const listed = await repository.git('for-each-ref', '--format=%(objectname)', 'refs/heads/b*')
  const tips = listed.split('\n')
  const base = await repository.git('rev-parse', `b${commits - 12}`)

  const counted = new Map<string, { ahead: number; behind: number }>()
  for (const tip of tips) {
    const counts = await repository.git('rev-list', '--left-right', '--count', `${base}...${tip}`)
    // The base is on the left, so the first number is what the tip lacks.
    const [behind = 0, ahead = 0] = counts.split('\t').map(Number)
    counted.set(tip, { ahead, behind })
  }
  expect(counted.size).toBe(commits)
  expect(await walkDistances(kit.library.provider.git, { cwd: repository.path }, base, tips)).toEqual(counted)
})
