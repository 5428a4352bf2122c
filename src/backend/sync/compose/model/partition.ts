/*
 * Lets a model decide whether the ordered commits of one branch stay together or become a stack of
 * branches. `partition` settles the list of commit ids, which then drives both the prompt and the
 * check. `checkPartitions` accepts only consecutive slices of that list, from the bottom of the
 * stack to its top, and gives the last one the caller's name if there is one. Results are stored
 * by branch id, so one session can serve several branches.
 */
import { z } from 'zod'
import { ComposeInputError } from '../compose-errors.ts'
import type { Conventions } from '../conventions.ts'
import type { ComposedCommit, StackPartition } from '../plan.ts'
import { findNameFaults } from '../ref-changes.ts'
import { dataRule, joinBlocks, onlyOutput } from './analyze.ts'
import { partitionSchema, readAnswer, type AnswerCheck } from './answers.ts'
import type { Splitting } from './group.ts'
import { element } from './prompt-inputs.ts'
import { alreadyDone, runStep, type StepOptions, type StepOutcome } from './run-step.ts'

export interface PartitionOptions extends StepOptions {
  /** The id of the branch that may become a stack. */
  branchId: string
  commits: readonly Pick<ComposedCommit, 'id' | 'message' | 'explanation'>[]
  /**
   * When given, this alone decides which commits are split and in what order; `commits` then only
   * supplies their messages and explanations.
   */
  orderedCommitIds?: readonly string[]
  sourceBranchName?: string
  baseBranch?: string
  conventions?: Conventions
  splitting: Splitting
  existingBranchNames: readonly string[]
  /** The top of a stack gets this name, whatever the model calls it. */
  topBranchName?: string
  /** What else an answer has to fulfil. */
  judge?: (partitions: readonly StackPartition[]) => string[]
}

/**
 * Runs from the bottom of the stack to the top. A single entry means that the branch isn't split.
 */
interface PartitionResult {
  partitions: StackPartition[]
  rationale: string
}

const mergeOrder = 'Keep sub-groups together when merging one without the other would be incomplete or confusing.'

/**
 * Used in the system prompt and again in the follow-up prompt.
 */
const strategies: Record<Splitting, string> = {
  conservative:
    'Keep one branch, unless the sub-groups address completely different concerns with no preference for a merge order. Changes of the same pattern across files stay together. When in doubt, do not split.',
  aggressive:
    'Split at every clear boundary between concerns. Prefer more partitions, with one focused story for each stacked pull request.',
  balanced:
    'Split only when the parts are independently reviewable and independently mergeable and a reviewer truly benefits, not merely because the commits are distinct. A refactoring followed by a feature that uses it is one coherent pull request. Fixes of the same pattern stay in one branch.',
}

const format = `<output>
{ "partitions": [{ "branchName": "…", "title": "…", "description": "…", "commitIds": ["…"] }], "rationale": "…" }
</output>`

/**
 * Names no commits, so it can be a constant. The ids that an answer has to contain are in the
 * error that `checkPartitions` puts before it.
 */
const reminder = `The structure of your answer was invalid. Answer in exactly this format:\n${format}\n${onlyOutput}`

function systemPrompt({ splitting, conventions }: PartitionOptions): string {
  // Conventions whose branch format is 'unknown' say nothing useful about names, so the model is
  // told to go by the source branch instead.
  const naming =
    conventions && conventions.branches.format !== 'unknown'
      ? `Names follow the repository's branch naming conventions:\n${conventions.promptFragment}`
      : 'Derive names from the name of the source branch, such as "feature/part-1-description".'
  return joinBlocks(
    `You decide whether an ordered list of commits on one branch should be split into stacked branches, for a workflow of pull requests. ${dataRule}`,
    `1. Each sub-branch is a contiguous range of the ordered commits.
2. Each is independently reviewable and mergeable.
3. Earlier sub-branches merge first, and later ones build on them.
4. One sub-branch (no split) is valid and common.
5. A sub-branch of one commit is valid when it is independently mergeable.`,
    `${strategies[splitting]} ${mergeOrder}`,
    `${naming}\nEach sub-branch also gets a title under 72 characters in the imperative mood, a description, and its commit ids in order.`,
    `Answer with JSON of this schema in an <output> element:\n${JSON.stringify(z.toJSONSchema(partitionSchema, { io: 'input' }))}`,
  )
}

/**
 * Empty when neither branch is known, which makes `standalonePrompt` leave out its context
 * element.
 */
const contextLines = ({ sourceBranchName, baseBranch }: PartitionOptions) =>
  [sourceBranchName && `Source branch: ${sourceBranchName}`, baseBranch && `Base branch: ${baseBranch}`]
    .filter(Boolean)
    .join('\n')

function standalonePrompt(options: PartitionOptions, ids: readonly string[]): string {
  const known = new Map(options.commits.map(({ id, message, explanation }) => [id, { id, message, explanation }]))
  // Follows the order of `ids`, not of `commits`. An id without a known commit is listed with a
  // placeholder, because the check will demand it in the answer all the same.
  const listed = ids.map((id) => known.get(id) ?? { id, message: 'unknown', explanation: '' })
  const context = contextLines(options)
  return joinBlocks(
    'Decide whether these ordered commits should become a stack of branches.',
    element('commits', JSON.stringify(listed)),
    context && element('context', context),
    options.instructions && `Additional instructions:\n${options.instructions}`,
    onlyOutput,
  )
}

const followUpPrompt = (options: PartitionOptions, ids: readonly string[]) =>
  joinBlocks(
    `Now decide whether the ordered commits ${ids.join(', ')} should become a stack of branches. Each sub-branch is a contiguous range of them. ${strategies[options.splitting]} ${mergeOrder}`,
    contextLines(options),
    options.conventions && `The repository's conventions:\n${options.conventions.promptFragment}`,
    options.instructions && `Additional instructions:\n${options.instructions}`,
    `Answer in this format:\n${format}\n${onlyOutput}`,
  )

export function checkPartitions(
  answer: string,
  ids: readonly string[],
  {
    existingBranchNames,
    topBranchName,
    judge = () => [],
  }: Pick<PartitionOptions, 'existingBranchNames' | 'judge' | 'topBranchName'>,
): AnswerCheck<PartitionResult> {
  return readAnswer(answer, partitionSchema, reminder, ({ rationale, partitions: answered }) => {
    // Renames the last partition before anything is tested, so that the name faults and `judge`
    // concern the name that will really be used. Of three partitions, only the third is renamed.
    const partitions = answered.map((partition, at) =>
      topBranchName && at === answered.length - 1 ? { ...partition, branchName: topBranchName } : partition,
    )
    const inOrder = partitions.flatMap(({ commitIds }) => commitIds)
    // Joining the slices end to end tests completeness, order and contiguity at once. For a, b, c
    // the split [a], [b, c] passes, while [a, c], [b] reads a, c, b and is refused. An empty
    // partition needs a test of its own, since it leaves the joined list unchanged. Names are
    // tested only when there is a real split, whereas `judge` sees a single partition too.
    const errors = [
      ...(partitions.some(({ commitIds }) => commitIds.length === 0) ? ['A partition has no commit'] : []),
      ...(inOrder.length === ids.length && ids.every((id, at) => inOrder[at] === id)
        ? []
        : [`Together, the partitions must have the commits in exactly this order: ${ids.join(', ')}`]),
      ...(partitions.length > 1
        ? findNameFaults(
            partitions.map(({ branchName }) => branchName),
            existingBranchNames,
          )
        : []),
      ...judge(partitions),
    ]
    if (errors.length > 0) return { valid: false, errors, repairPrompt: `${errors.join('\n')}\n${reminder}` }
    return { valid: true, result: { partitions, rationale } }
  })
}

export async function partition(options: PartitionOptions): Promise<StepOutcome<PartitionResult>> {
  const { session, commits, branchId } = options
  const ids = options.orderedCommitIds ?? commits.map(({ id }) => id)
  // Thrown even if the session already has a result for this branch, as the look at the session
  // comes later.
  if (ids.length === 0) throw new ComposeInputError("No commits provided: supply 'commits' or 'orderedCommitIds'")
  const earlier = session?.completedSteps.partition
  // Looked up by branch, so a finished partition of another branch doesn't end this one early.
  const done = earlier?.[branchId]
  if (session && done) return alreadyDone(session, done)
  return runStep(options, {
    name: 'partition',
    system: systemPrompt(options),
    prompt: session ? followUpPrompt(options, ids) : standalonePrompt(options, ids),
    check: (answer) => checkPartitions(answer, ids, options),
    // Spreads the earlier results first, so that those of other branches are kept beside the new
    // one. For the first branch `earlier` is undefined, which spreads to nothing.
    complete: (result) => ({ partition: { ...earlier, [branchId]: result } }),
  })
}
