/*
 * Tells which logged commits the upstream lacks by starting from all of them and striking out what
 * can be reached from the upstream's tip. Where no logged commit carries the upstream's ref, the
 * `ahead` count decides.
 */
import type { LogEntry } from '#common/git/branch-log.ts'
import type { WorkingTreeStatus } from '#common/git/status.ts'

type LoggedCommit = Pick<LogEntry, 'hash' | 'parents'> & {
  refTypes: readonly Pick<LogEntry['refTypes'][number], 'name' | 'type'>[]
}
type BranchState = Pick<WorkingTreeStatus, 'detached' | 'upstream' | 'upstreamMissing' | 'ahead'>

/** The commits of a log, newest first, that the branch's upstream lacks. */
export function unpushedCommitHashes(log: readonly LoggedCommit[], status: BranchState | undefined): Set<string> {
  if (!status || status.detached) return new Set()
  const all = log.map(({ hash }) => hash)
  const { upstream, upstreamMissing, ahead } = status
  if (!upstream || upstreamMissing) return new Set(all)
  if (ahead === 0) return new Set()
  const tip = log.find(({ refTypes }) => refTypes.some(({ name, type }) => name === upstream && type !== 'tag'))
  if (!tip) return new Set(all.slice(0, ahead))

  const commits = new Map(log.map((commit) => [commit.hash, commit]))
  const unpushed = new Set(all)
  const waiting = [tip.hash]
  while (waiting.length > 0) {
    const hash = waiting.pop()!
    // `delete` answers false for a hash outside the log or one already struck out, so the lookup
    // can't miss and shared parents are followed once.
    if (unpushed.delete(hash)) waiting.push(...commits.get(hash)!.parents)
  }
  return unpushed
}
