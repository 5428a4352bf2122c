/*
 * Reads what each side made of a conflicted file from the index, and sums it up as counts of
 * inserted and deleted lines. readSideVersions fetches text and diff per side, and toThreeWayDiff
 * turns the diffs into counts.
 */
import { unlessCancelled } from '#common/async/cancellation.ts'
import { readFileAtRef } from '../model/git-reads.ts'
import type { DiffStats, ThreeWayDiff } from './build-resolution.ts'
import type { ConflictGitPort, Side } from './conflict.ts'

interface SideVersion {
  text?: string
  /** Against the base. */
  diff?: string
}

export type SideVersions = Record<Side, SideVersion>

/**
 * Stage 2 is our side and stage 3 is theirs; stage 1, the base, is what both are compared with.
 */
const stageOf = { ours: ':2', theirs: ':3' } as const

/** Output that doesn't depend on the person's settings. */
export const plainDiff = ['diff', '--no-ext-diff', '--no-textconv', '--no-color', '--src-prefix=a/', '--dst-prefix=b/']

/** Each side's file as the index has it. What is not there is left out. */
export async function readSideVersions(
  git: ConflictGitPort,
  path: string,
  signal: AbortSignal | undefined,
): Promise<SideVersions> {
  const orNothing = (read: Promise<string>) => read.catch(unlessCancelled(signal))
  const readSide = async (side: Side): Promise<SideVersion> => {
    const stage = stageOf[side]
    const [text, diff] = await Promise.all([
      orNothing(readFileAtRef(git, stage, path, { fullContent: true, signal })),
      orNothing(git.exec([...plainDiff, '--unified=0', `:1:${path}`, `${stage}:${path}`], { signal })),
    ])
    return { text, diff }
  }
  const [ours, theirs] = await Promise.all([readSide('ours'), readSide('theirs')])
  return { ours, theirs }
}

export function countDiffLines(diff: string): DiffStats {
  // Starts at the first hunk, because the header lines `---` and `+++` would be counted as changes
  // too. A header followed by "@@ -1 +1 @@", "-a" and "+b" gives one insertion and one deletion.
  // An empty diff gives zero for both.
  const lines = diff.slice(diff.indexOf('\n@@ ')).split('\n')
  const count = (sign: string) => lines.filter((line) => line.startsWith(sign)).length
  return { insertions: count('+'), deletions: count('-') }
}

/**
 * A side without a diff gets no stats at all, which keeps "unknown" apart from "no lines changed".
 */
export const toThreeWayDiff = ({ ours, theirs }: SideVersions): ThreeWayDiff => ({
  ...(ours.diff !== undefined && { oursStats: countDiffLines(ours.diff) }),
  ...(theirs.diff !== undefined && { theirsStats: countDiffLines(theirs.diff) }),
})
