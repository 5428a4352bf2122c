import { splitByRemoteNames } from '#backend/git/records/branch.ts'
import { headsPrefix, localBranchName, remotesPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import { findRef, getRef, tipOf } from '../refs/ref-list.ts'
import { getForkPoint, readMergeBase } from './fork-points.ts'
import { consultRef, type BaseInferenceContext, type BaseQuestion } from './question.ts'
import type { BaseTarget } from './types.ts'

/** The full ref and the commit of a name. A name that is no listed ref, such as a sha, is its own ref. */
export async function resolveName(context: BaseInferenceContext, name: string) {
  const record = consultRef(context, name)
  if (record) return { ref: record.symref || record.name, tip: tipOf(record) }
  const tip = await context.provider.refs.validateReference(context.repoPath, name, {}, context.signal)
  return tip === undefined ? undefined : { ref: name, tip }
}

/** Exactly what was named; nothing when it does not exist. */
export async function getNamedTarget(context: BaseInferenceContext, name: string): Promise<BaseTarget | undefined> {
  const base = await resolveName(context, name)
  return base && { ref: name, ...(await getForkPoint(context, base.ref, base.tip)) }
}

/** The branch's name without `refs/heads/` and without its remote. */
async function branchPathOf({ provider, repoPath, refs, signal }: BaseQuestion, name: string): Promise<string> {
  const local = localBranchName(findRef(refs, name)?.name ?? name)
  if (local !== undefined) return local
  const short = shortRefName(name)
  return splitByRemoteNames(short, await provider.remotes.getRemoteNames(repoPath, signal))?.name ?? short
}

/** The branch itself, or its copy on a remote. An upstream of another name is a base like any other. */
export const isSelfRef = async (question: BaseQuestion, name: string, branch: string): Promise<boolean> =>
  (await branchPathOf(question, name)) === branch

export async function isSelfAtTip(context: BaseInferenceContext, name: string, branch: string): Promise<boolean> {
  return (await isSelfRef(context, name, branch)) && (await resolveName(context, name))?.tip === context.from
}

/** In a fork, the same branch of the remote `upstream`. */
export async function getUpstreamContender(context: BaseInferenceContext, name: string): Promise<string | undefined> {
  const { provider, repoPath, signal } = context
  if (!(await provider.remotes.getRemote(repoPath, 'upstream', signal))) return undefined
  const contender = `upstream/${await branchPathOf(context, name)}`
  return contender !== shortRefName(name) && consultRef(context, remotesPrefix + contender) ? contender : undefined
}

/** Whether the first target's fork point lies after the second's, so that fewer commits count as the branch's own. */
export async function isNearer(question: BaseQuestion, target: BaseTarget, other: BaseTarget): Promise<boolean> {
  if (!target.forkPoint || target.forkPoint === other.forkPoint) return false
  return !other.forkPoint || (await readMergeBase(question, other.forkPoint, target.forkPoint)) === other.forkPoint
}

export async function readLocalDefault({ provider, repoPath, dependsOn, inputs, signal }: BaseInferenceContext) {
  inputs.localDefault ??= (await provider.branches.getLocalDefaultBranchName(repoPath, dependsOn, signal)) ?? null
  return inputs.localDefault
}

/**
 * A local base is often behind the remote branch that it tracks, and so is a fork's behind `upstream`. Of these the one
 * that the branch left last wins. On a tie the default branch gives way to its remote's, which fetches keep current.
 */
export async function getNearestForkTarget(context: BaseInferenceContext, name: string, withUpstreamRemote = false) {
  const record = consultRef(context, name)
  const tracked = record?.upstream.startsWith(remotesPrefix) ? shortRefName(record.upstream) : undefined
  const isDefault =
    record !== undefined && record === getRef(context.refs, `${headsPrefix}${await readLocalDefault(context)}`)
  const contender = withUpstreamRemote ? await getUpstreamContender(context, name) : undefined
  const names = new Set(isDefault ? [tracked, name, contender] : [name, tracked, contender])
  let nearest: BaseTarget | undefined
  for (const target of await Promise.all([...names].map(async (each) => each && getNamedTarget(context, each)))) {
    if (target && (!nearest || (await isNearer(context, target, nearest)))) nearest = target
  }
  return nearest
}

export const getUpstreamNearestForkTarget = (context: BaseInferenceContext, name: string) =>
  getNearestForkTarget(context, name, true)
