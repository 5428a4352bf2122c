import { throwIfCancelled } from '#common/async/cancellation.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { summarizeRefList, type RefList } from '../refs/ref-list.ts'
import { runOnCommits, runShared, unreliable, type BaseInferenceContext, type BaseQuestion } from './question.ts'
import { movesOnlyForward, readBaseReflog } from './reflogs.ts'
import type { BaseTarget } from './types.ts'

type ForkPoint = Omit<BaseTarget, 'ref'>

/** How many commits below the base's tip are searched for copies of the old base's commits. */
const patchCheckDepth = 1000
const patchCheckTimeoutMs = 10_000

/** Null: the two have none. */
async function findMergeBase(question: BaseQuestion, first: string, second: string, forkPoint = false) {
  const args = ['merge-base', forkPoint ? '--fork-point' : undefined, first, second]
  const run = forkPoint ? runShared : runOnCommits
  const { exitCode, stdout } = await run(question, { expectedExitCodes: [1] }, ...args)
  return exitCode === 1 ? null : stdout.split('\n', 1)[0]?.trim()
}

/** For a step that may be skipped. Nothing: git could not tell. */
export const readMergeBase = (...[question, ...rest]: Parameters<typeof findMergeBase>) =>
  findMergeBase(question, ...rest).catch(unreliable(question))

/** Only a branch's reflog says where it stood, and replacement refs change what "the same history" means. */
export const stopsSettling = (refs: RefList, ref: string): boolean =>
  !(ref.startsWith(headsPrefix) || ref.startsWith(remotesPrefix)) || summarizeRefList(refs).replaced !== ''

/** Where the measured commit left a base, given by its full ref and its tip. */
export async function getForkPoint(context: BaseInferenceContext, ref: string, tip: string): Promise<ForkPoint> {
  const { from, refs } = context
  if (from === tip) return { forkPoint: tip }
  const [mergeBase, lines] = await Promise.all([findMergeBase(context, from, tip), readBaseReflog(context, ref)])
  const plain = { forkPoint: mergeBase ?? undefined }
  // A base that only ever moved forward still holds whatever it held.
  const wasNeverRewritten = lines && (lines.length === 0 || (lines.at(-1)?.to === tip && movesOnlyForward(lines)))
  if (mergeBase === tip || wasNeverRewritten || stopsSettling(refs, ref)) return plain
  const candidate = await readMergeBase(context, ref, from, true)
  return !candidate || candidate === mergeBase ? plain : ((await settleForkPoint(context, tip, candidate)) ?? plain)
}

/** The candidate is where the base once stood. Nothing: the plain merge base is the best that is known. */
async function settleForkPoint(question: BaseQuestion, tip: string, candidate: string): Promise<ForkPoint | undefined> {
  const common = await readMergeBase(question, candidate, tip)
  if (!common) return undefined
  if (common === candidate || common === tip) return { forkPoint: common }
  const forkPoint = await readRewrittenForkPoint(question, candidate, tip)
  return forkPoint === undefined ? undefined : { forkPoint, rewritten: true }
}

async function readRewrittenForkPoint(question: BaseQuestion, forkPoint: string, tip: string) {
  const { unfinishedPatchChecks } = question.memos
  const key = [question.commonPath, forkPoint, tip].join('\0')
  if (!unfinishedPatchChecks.isHeld(key)) {
    const args = ['--left-only', '--cherry-mark', '--parents', '--ignore-missing', `${forkPoint}...${tip}`]
    const options = { errors: 'ignore', timeout: patchCheckTimeoutMs } as const
    const { stdout, exitCode, completion } = await runOnCommits(
      question,
      options,
      'rev-list',
      ...args,
      `^${tip}~${patchCheckDepth}`,
      '--',
    )
    throwIfCancelled(question.signal)
    if (exitCode === 0) return parseRewrittenForkPoint(stdout, forkPoint)
    if (completion.status === 'cancelled' && completion.reason === 'timeout') unfinishedPatchChecks.hold(key, true)
  }
  question.pinnable = false
  return undefined
}

/**
 * Reads the old base's commits, each marked `=` when the new base holds a copy of it. The fork point moves below the
 * oldest one without a copy: what the base dropped is the branch's own now. Nothing unless they form one line.
 */
export function parseRewrittenForkPoint(output: string, forkPoint: string): string | undefined {
  const commits = new Map<string, { isCopied: boolean; parent: string }>()
  for (const line of output.split('\n').filter(Boolean)) {
    const [, mark, sha, parent] = /^([=+])(\S+) (\S+)$/.exec(line) ?? []
    if (!sha || !parent) return undefined
    commits.set(sha, { isCopied: mark === '=', parent })
  }
  let [current, candidate, steps] = [forkPoint, forkPoint, 0]
  for (let commit = commits.get(current); commit; commit = commits.get(current), steps++) {
    current = commit.parent
    if (!commit.isCopied) candidate = current
  }
  return steps === commits.size && candidate !== current ? candidate : undefined
}
