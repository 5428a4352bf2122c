/*
 * Measures how many commits a branch or commit has on top of its base. The base is resolved to a
 * ref, the ref to a tip, and the commits between that tip and `context.from` are counted. Where
 * there is no base to count against, a reason string comes back in its place, and the result
 * carries that instead.
 */
import type { AheadOfBaseResult, MeasuredBase, NoBaseReason } from '#common/git/bases.ts'
import { readMergeBase } from './fork-points.ts'
import { resolveBase } from './inference.ts'
import { isSelfAtTip, resolveName } from './nearest-target.ts'
import { runOnCommits, unreliable, type BaseInferenceContext } from './question.ts'
import type { BaseOptions, MergeTarget } from './types.ts'

export async function readAheadOfBase(
  context: BaseInferenceContext,
  branch: string | undefined,
  options: BaseOptions,
): Promise<AheadOfBaseResult> {
  const measured = await measure(context, branch, options)
  // Built only after measuring, because `inputs` starts empty and is filled while the base is
  // resolved.
  const inputs = {
    dependsOn: [...context.dependsOn].sort(),
    ...(context.inputs.localDefault && { defaultBranch: context.inputs.localDefault }),
    ...(!context.pinnable && { unpinned: true as const }),
  }
  return typeof measured === 'string'
    ? { reason: measured, ...inputs }
    : { base: measured, measuredFrom: context.from, ...inputs }
}

async function measure(
  context: BaseInferenceContext,
  branch: string | undefined,
  options: BaseOptions,
): Promise<MeasuredBase | NoBaseReason> {
  const { kind, target } = await resolveBase(context, branch, options)
  const tip = target && (await resolveName(context, target.ref))?.tip
  if (!target || !tip) return kind === 'upstream' ? 'self' : 'none'
  // An upstream is the branch itself only while both tips are equal. A detached HEAD has no name
  // to compare, so it is never 'self' here.
  const isSelf =
    kind === 'upstream'
      ? tip === context.from
      : branch !== undefined && (await isSelfAtTip(context, target.ref, branch))
  return isSelf ? 'self' : measureAheadOfBase(context, target, tip)
}

/** After a rewrite, the old base's commits are counted as the base's, although the new base holds only copies. */
async function measureAheadOfBase(
  context: BaseInferenceContext,
  target: MergeTarget,
  sha: string,
): Promise<MeasuredBase> {
  const { ref, tier, forkPoint, rewritten } = target
  const { left, right } = await countAgainstBase(context, sha)
  // With nothing on the left, the base's tip is an ancestor of the measured commit and thus the
  // fork point.
  const base = { ref, ahead: right, sha, forkPoint: left === 0 ? sha : forkPoint, tier }
  if (left === 0 || !rewritten || !forkPoint) return base
  // Two own commits on `three`, after the base was rewritten as one new commit and three copies,
  // count 4 left and 5 right. Counting from the old fork point gives 2.
  const pastForkPoint = await countAgainstBase(context, forkPoint).catch(unreliable(context))
  if (pastForkPoint) return { ...base, ahead: pastForkPoint.right }
  // `ahead` is still the count against the new tip here, so the fork point becomes the merge base
  // that fits it.
  return { ...base, forkPoint: (await readMergeBase(context, context.from, sha)) ?? forkPoint }
}

/** `left` counts the commits that only the base has, `right` those that only the measured commit has. */
async function countAgainstBase(context: BaseInferenceContext, base: string): Promise<{ left: number; right: number }> {
  if (base === context.from) return { left: 0, right: 0 }
  const range = `${base}...${context.from}`
  const { stdout } = await runOnCommits(context, {}, 'rev-list', '--left-right', '--count', range, '--')
  const [, left, right] = /^(\d+)\t(\d+)$/.exec(stdout.trim()) ?? []
  // The counts are still strings, so '0' passes and only output of another form throws.
  if (!left || !right) throw new Error(`Unexpected output counting the commits in '${range}': ${stdout}`)
  return { left: Number(left), right: Number(right) }
}
