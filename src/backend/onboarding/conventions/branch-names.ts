import type { BranchRecord } from '#common/git/branch-record.ts'
import { clipText } from '#common/text/clip-text.ts'
import { compareText } from '#common/text/compare-text.ts'

/** How a repository names its branches. */
export interface BranchNameSummary {
  /** Prefixes with their slash, the most frequent first. */
  commonPrefixes: string[]
  examples: string[]
  prefixedCount: number
  branchCount: number
}

type Branch = Pick<BranchRecord, 'name' | 'nameWithoutRemote' | 'remote' | 'committedAt'>

const maxExamples = 12
const maxExamplesPerPrefix = 2
const maxExampleLength = 80

/** Long-lived branches, which tell nothing of how a piece of work is named. */
const lastingBranches = new Set([
  'HEAD',
  'main',
  'master',
  'trunk',
  'develop',
  'dev',
  'staging',
  'production',
  'gh-pages',
])
/** Prefixes of branches that programs have made. */
const madePrefixes = ['dependabot/', 'renovate/', 'snyk-', 'gh-readonly-queue/', 'revert-']

const prefixOf = (name: string) => name.slice(0, name.indexOf('/') + 1)

/**
 * Null where no branch has a prefix. `ownPrefix` is the person's own, which doesn't count: they would only follow
 * themselves.
 */
export function summarizeBranchNames(branches: readonly Branch[], ownPrefix?: string): BranchNameSummary | null {
  const committedAt = new Map<string, string>()
  for (const branch of branches) {
    const name = branch.remote ? (branch.nameWithoutRemote ?? '') : branch.name
    const isLeftOut =
      name === '' ||
      lastingBranches.has(name) ||
      (ownPrefix && name.startsWith(ownPrefix)) ||
      madePrefixes.some((prefix) => name.toLowerCase().startsWith(prefix))
    if (!isLeftOut && (committedAt.get(name) ?? '') <= branch.committedAt) committedAt.set(name, branch.committedAt)
  }

  const newestFirst = [...committedAt]
    .filter(([name]) => name.includes('/'))
    .toSorted(([a, atA], [b, atB]) => compareText(atB, atA) || compareText(a, b))
    .map(([name]) => name)
  const counts = new Map<string, number>()
  for (const name of newestFirst) counts.set(prefixOf(name), (counts.get(prefixOf(name)) ?? 0) + 1)

  const examples = new Set<string>()
  const taken = new Map<string, number>()
  for (const name of newestFirst) {
    if (examples.size === maxExamples) break
    const prefix = prefixOf(name)
    const example = clipText(name, maxExampleLength)
    const ofPrefix = taken.get(prefix) ?? 0
    if (ofPrefix === maxExamplesPerPrefix || examples.has(example)) continue
    examples.add(example)
    taken.set(prefix, ofPrefix + 1)
  }
  if (examples.size === 0) return null
  return {
    commonPrefixes: [...taken.keys()].toSorted((a, b) => counts.get(b)! - counts.get(a)! || compareText(a, b)),
    examples: [...examples],
    prefixedCount: newestFirst.length,
    branchCount: committedAt.size,
  }
}
