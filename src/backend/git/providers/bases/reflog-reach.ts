import { isZeroSha } from '#common/git/revisions.ts'
import { summarizeRefList } from '../refs/ref-list.ts'
import { readLines, type BaseQuestion } from './question.ts'
import { getReflogSource, movesOnlyForward, readBaseReflog, readReflogValues } from './reflogs.ts'

/** With more commits dropped from a base than this, measuring again is the cheaper way. */
const offHistoryLimit = 64
/** More checked-out branches than this are not named one by one. */
const maxNamedRefs = 100

interface ReflogReach {
  /** The commits that the ref once held, and that its tip does not hold. */
  offHistory: string[]
  /** Where the ref stood before. */
  logged: Set<string>
}

/** What a remembered proof about a ref at its tip rests on. */
async function proofInputs(question: BaseQuestion, ref: string, tip: string): Promise<unknown[]> {
  const summary = summarizeRefList(question.refs)
  return [tip, (await getReflogSource(question, ref)).stamp ?? summary, summary.replaced]
}

/**
 * Finds what a reflog reaches. False says here and below that nothing can be proved, and nothing that git could not
 * tell.
 */
async function readReach(
  question: BaseQuestion,
  held: (string | null)[],
  tip: string,
): Promise<ReflogReach | false | undefined> {
  const logged = new Set(held.filter((sha): sha is string => sha !== null && sha !== tip))
  const args = ['rev-list', `--max-count=${offHistoryLimit + 1}`, '--stdin']
  const offHistory = logged.size === 0 ? [] : await readLines(question, args, `${[...logged, `^${tip}`].join('\n')}\n`)
  return offHistory && offHistory.length <= offHistoryLimit && { offHistory, logged }
}

/** Answers only when the base dropped nothing on its way from the old tip to the new one. */
export async function getMovedForward(
  question: BaseQuestion,
  ref: string,
  oldTip: string,
  newTip: string,
): Promise<ReflogReach | undefined> {
  async function read() {
    const log = await readReflogValues(question, ref)
    if (!log) return log
    const { values, before } = log
    const oldest = values.lastIndexOf(oldTip)
    if (values.length > 0 && (values[0] !== newTip || (oldest < 0 && oldTip !== before))) return false
    const kept = new Set([oldTip, ...values.slice(1, oldest < 0 ? undefined : oldest + 1)])
    const reach = await readReach(question, [oldTip, ...values, before], newTip)
    return reach && !reach.offHistory.some((sha) => kept.has(sha)) && reach
  }
  const key = [question.commonPath, ref, oldTip].join('\0')
  return (await question.memos.baseMovedForward.get(key, await proofInputs(question, ref, newTip), read)) || undefined
}

/** `offHead`: the head may hold the commits that the moved ref dropped. */
export async function getTrackingReflogReach(question: BaseQuestion, ref: string, tip: string, head: string) {
  async function read(): Promise<ReflogReach | false | undefined> {
    const lines = await readBaseReflog(question, ref)
    if (lines?.[0] && lines.at(-1)?.to === tip && movesOnlyForward(lines)) {
      const held = [lines[0].from, ...lines.map(({ to }) => to)]
      return { offHistory: [], logged: new Set(held.filter((sha) => sha !== tip && !isZeroSha(sha))) }
    }
    const log = await readReflogValues(question, ref)
    return log && log.values[0] === tip && readReach(question, [...log.values, log.before], tip)
  }
  const { memos, commonPath, refs } = question
  const key = `${commonPath}\0${ref}`
  const reach = await memos.trackingReflogReaches.get(key, await proofInputs(question, ref, tip), read)
  if (!reach) return undefined
  if (reach.offHistory.length === 0) return { ...reach, offHead: false }
  const { checkedOutTips } = summarizeRefList(refs)
  if (!checkedOutTips.has(head)) return { ...reach, offHead: true }
  const holding = await memos.headsHolding.get(key, [reach, [...checkedOutTips].join()], () =>
    readHeadsHolding(question, reach.offHistory),
  )
  return { ...reach, offHead: holding?.has(head) ?? true }
}

/** From the tip of each checked-out branch that git lists to the line's third field. */
async function listCheckedOut(question: BaseQuestion, field: string, options: string[] = []) {
  const { checkedOut = new Set() } = summarizeRefList(question.refs)
  const patterns = checkedOut.size <= maxNamedRefs ? [...checkedOut] : ['refs/heads']
  const lines = await readLines(question, [
    'for-each-ref',
    `--format=%(refname)%09%(objectname)${field}`,
    ...options,
    ...patterns,
  ])
  const rows = lines?.map((line) => line.split('\t'))
  if (!rows || rows.some(([name, tip]) => !name || !tip)) return undefined
  return new Map(rows.filter(([name]) => checkedOut.has(name!)).map(([, tip, value = '']) => [tip!, value]))
}

const readHeadsHolding = (question: BaseQuestion, commits: readonly string[]) =>
  listCheckedOut(
    question,
    '',
    commits.map((commit) => `--contains=${commit}`),
  )

/** How far a checked-out head is ahead of a commit. One process counts for all worktrees. */
export async function getAheadOfMovedBase(
  question: BaseQuestion,
  base: string,
  head: string,
): Promise<number | undefined> {
  const { git, provider, memos, commonPath, refs } = question
  const { checkedOutTips, replaced } = summarizeRefList(refs)
  if (!checkedOutTips.has(head) || !(await git.supports('git:for-each-ref:ahead-behind'))) return undefined
  const counts = await memos.aheadOfMovedBase.get(
    `${commonPath}\0${base}`,
    [replaced, [...checkedOutTips].join()],
    () => {
      // Not awaited: it speeds up the next count, not this one.
      void provider.maintenance.ensureCommitGraph(commonPath)
      return listCheckedOut(question, `%09%(ahead-behind:${base})`)
    },
  )
  const ahead = /^(\d+) \d+$/.exec(counts?.get(head) ?? '')?.[1]
  return ahead === undefined ? undefined : Number(ahead)
}
