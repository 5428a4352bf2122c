/*
 * Asks a model for the best sequence of the commits within each branch, without moving commits
 * between branches. `order` takes the branches from its caller or from the session's completed
 * grouping, and words the prompt by whether a session is there. `checkOrder` then makes sure that
 * each branch comes back once, with exactly its own commits. An order that the session already
 * holds is returned as it is.
 */
import { z } from 'zod'
import { ComposeInputError } from '../compose-errors.ts'
import type { ComposeHunk } from '../hunks.ts'
import type { ComposedBranch } from '../plan.ts'
import { dataRule, joinBlocks, onlyOutput } from './analyze.ts'
import { orderSchema, readAnswer, type AnswerCheck } from './answers.ts'
import { element, shownHeader } from './prompt-inputs.ts'
import { alreadyDone, runStep, type CompletedSteps, type StepOptions, type StepOutcome } from './run-step.ts'

/**
 * Taken from the session's type, so that what this step returns and what a session stores can't
 * drift apart.
 */
type Order = NonNullable<CompletedSteps['order']>

interface OrderOptions extends StepOptions {
  /**
   * May be left out when the session has completed its grouping; when given, it wins over that
   * grouping.
   */
  branches?: readonly ComposedBranch[]
  hunks: readonly ComposeHunk[]
}

const principles = `1. Dependencies are respected: what a commit introduces comes before the commits that rely on it.
2. Refactoring comes before features.
3. Infrastructure (types, interfaces, utilities) comes before its consumers.
4. Tests stay close after the code that they test.
5. The build is clean after each commit.`

/**
 * The schema is printed as input, where a field with a default, such as `rationale`, is optional.
 * As output it would be listed as required.
 */
const system = `You find the best order of the commits within each branch. ${dataRule}

${principles}

There are one or more branches, each ordered independently. Answer with JSON of this schema in an <output> element:
${JSON.stringify(z.toJSONSchema(orderSchema, { io: 'input' }))}`

/**
 * Lists the real ids in their present order, so the model only has to rearrange them.
 */
const formatOf = (branches: readonly ComposedBranch[]): string => {
  const lines = branches.map(
    ({ id, commits }) => `  ${JSON.stringify({ branchId: id, orderedCommitIds: commits.map((commit) => commit.id) })}`,
  )
  return `<output>\n{ "branches": [\n${lines.join(',\n')}\n], "rationale": "…" }\n</output>`
}

function standalonePrompt(
  branches: readonly ComposedBranch[],
  { hunks, instructions, ...choice }: OrderOptions,
): string {
  const listed = branches.map(({ id, name, commits }) => ({ id, name, commits }))
  // Tells the file and header of each hunk but not its content. The commits refer to hunks by
  // index, and this lets the model look those up.
  const map = hunks.map((hunk) => ({
    index: hunk.index,
    fileName: hunk.fileName,
    hunkHeader: shownHeader(hunk, choice),
  }))
  return joinBlocks(
    'Find the best order of the commits of each branch.',
    element('branches', JSON.stringify(listed)),
    map.length > 0 && `Which file each hunk is in:\n${element('hunk_map', JSON.stringify(map))}`,
    instructions && `Additional instructions:\n${instructions}`,
    onlyOutput,
  )
}

/**
 * Leans on the ordering constraints of the analysis, which the model can know only from the same
 * session.
 */
const followUpPrompt = (branches: readonly ComposedBranch[], instructions: string | undefined) =>
  joinBlocks(
    `Now order the commits within each branch:\n${principles}`,
    'IMPORTANT: respect the ordering constraints of your analysis. A hunk that provides something another one consumes puts its commit before, or into the same commit as, the consumer.',
    instructions && `Additional instructions:\n${instructions}`,
    `Answer in this format, with the ids in their best order:\n${formatOf(branches)}\n${onlyOutput}`,
  )

export function checkOrder(answer: string, branches: readonly ComposedBranch[]): AnswerCheck<Order> {
  const reminder = `The structure of your answer was invalid. Every branch must be present, with all of its commits ordered:\n${formatOf(branches)}\n${onlyOutput}`
  return readAnswer(answer, orderSchema, reminder, (result) => {
    const errors = branches.flatMap(({ id, commits }) => {
      // Filters rather than finds, so that a branch answered twice is refused just like one left
      // out.
      const ordered = result.branches.filter(({ branchId }) => branchId === id)
      if (ordered.length !== 1) return [`Branch '${id}' must be there exactly once`]
      const { orderedCommitIds } = ordered[0]!
      const expected = new Set(commits.map((commit) => commit.id))
      // The length catches repeats that a set would hide: for commits a and b, the answer [a, b,
      // a] has the right set but three entries. The difference of the sets catches a wrong id, as
      // in [a, c].
      const isWhole =
        orderedCommitIds.length === expected.size && new Set(orderedCommitIds).symmetricDifference(expected).size === 0
      return isWhole ? [] : [`Branch '${id}' must have exactly the commits ${[...expected].join(', ')}`]
    })
    if (errors.length > 0) return { valid: false, errors, repairPrompt: `${errors.join('\n')}\n${reminder}` }
    return { valid: true, result }
  })
}

export async function order(options: OrderOptions): Promise<StepOutcome<Order>> {
  const { session, instructions } = options
  // Resolved before the look at `done`, as the prompt and the check both need the branches.
  const branches = options.branches ?? session?.completedSteps.group?.branches
  if (!branches)
    throw new ComposeInputError("No branches provided: supply 'branches' or run group() first with a session")
  const done = session?.completedSteps.order
  if (session && done) return alreadyDone(session, done)
  return runStep(options, {
    name: 'order',
    system,
    prompt: session ? followUpPrompt(branches, instructions) : standalonePrompt(branches, options),
    check: (answer) => checkOrder(answer, branches),
    complete: (result) => ({ order: result }),
  })
}
