/*
 * Sorts the hunks of a change into commits, and in 'branches' mode into branches too, by asking a
 * model and testing its answer. `group` picks one of two prompts: a short follow-up when there is
 * a session, or else a standalone one that carries the hunks. The answer then goes through
 * `checkGrouping`, which refuses what contradicts the hunks but lets forgotten ones through as
 * `missing`. Those go to `placeMissingHunks`, and `joinInseparable` runs last, on a grouping that
 * holds every hunk. A grouping that the session has already completed is returned without asking
 * again.
 */
import { ComposeInputError } from '../compose-errors.ts'
import { findInseparable, type ComposeHunk } from '../hunks.ts'
import type { ComposedBranch } from '../plan.ts'
import { findNameFaults } from '../ref-changes.ts'
import { dataRule, issueLines, joinBlocks, onlyOutput, type ChangeContext } from './analyze.ts'
import { byNumber, groupingSchema, readAnswer, type AnswerCheck } from './answers.ts'
import { placeMissingHunks, type Grouping, type GroupingMode } from './missing-hunks.ts'
import { element, fitHunksToBudget, renderAuthoringContext } from './prompt-inputs.ts'
import { addUsage, alreadyDone, runStep, type StepOptions, type StepOutcome } from './run-step.ts'
import type { ModelUsage } from '#backend/sync/ai/model-session.ts'

/**
 * Shapes the wording of the prompts only. `checkGrouping` never looks at it, so no answer is
 * refused for having too many or too few branches or commits.
 */
export interface ComposeStrategy {
  /**
   * Without it, neither prompt gets a paragraph about the size of commits.
   */
  commitGranularity?: 'consolidated' | 'granular'
  /** How readily changes get branches of their own. */
  branchSplitting: Splitting
  /** How readily a branch becomes a stack. */
  splitting: Splitting
}
export type Splitting = 'conservative' | 'balanced' | 'aggressive'

export interface GroupOptions extends StepOptions, ChangeContext {
  /**
   * In 'commits' mode there is exactly one branch, and `checkGrouping` sets its id and name
   * itself. In 'branches' mode the names come from the model and are tested.
   */
  mode: GroupingMode
  strategy: ComposeStrategy
  /** How the repository words its messages and names. */
  conventionsFragment?: string
  /**
   * Compared with the answered names in 'branches' mode only. The prompts don't list them, so the
   * model hears of a fault through the repair prompt.
   */
  existingBranchNames: readonly string[]
}

/**
 * Shared by the system prompt and the follow-up prompt, in 'branches' mode only.
 */
const mergeOrder =
  'Merge order matters, not only code dependencies: two concerns that compile apart may still belong together when merging one without the other would be confusing or incomplete.'

const granularity = {
  consolidated:
    'Prefer fewer, larger commits. Combine related changes that serve the same purpose; a commit may touch many files when they form one logical change.',
  granular:
    'Prefer more, smaller commits. Each distinct change is its own commit even when purposes are similar, and touches as few files as possible.',
}

/**
 * For the system prompt. `followUpStrategy` holds the counterpart for the follow-up prompt, so a
 * change of policy has to be made in both tables.
 */
const branchGuidelines: Record<Splitting, string> = {
  conservative:
    'Default to one branch. Make several only for completely unrelated concerns; when in doubt, fewer branches.',
  aggressive: 'Make a separate branch for each distinct concern. Prefer more branches.',
  balanced:
    'Make separate branches only for genuinely independent concerns, where a reviewer gains nothing from seeing them together. Keep a coherent story together. When in doubt, ask whether a reviewer would want to see them together.',
}

const followUpStrategy: Record<Splitting, string> = {
  conservative:
    'Use one branch by default. Make several only for completely unrelated concerns with different domains or purposes and no preference for a merge order. When in doubt, fewer.',
  aggressive:
    'Make a branch for each distinct concern, feature or subsystem, so that each pull request is as focused as possible.',
  balanced:
    'Separate only genuinely independent concerns, such as a utility function and an unrelated change of error handling. Keep a coherent story together.',
}

/**
 * Stricter than the code on one point: a missing hunk doesn't fail `checkGrouping` by itself, but
 * is first offered to `placeMissingHunks`.
 */
const closingRule = (mode: GroupingMode) =>
  mode === 'commits'
    ? 'Every hunk index must appear exactly once, and every commit must hold at least one hunk. Missing hunks, duplicate hunks and empty commits fail validation.'
    : 'Every hunk index must appear exactly once over all commits of all branches, and every commit must hold at least one hunk. Branch ids are unique and branch names are not empty. Missing hunks, duplicate hunks and empty commits fail validation.'

/**
 * The example has to fit `groupingSchema`, because the system prompt, the follow-up and the
 * reminder all tell the model to copy it. That is why 'commits' mode still shows `name`, `title`
 * and `description`, though empty: the schema requires the fields but allows empty strings.
 */
function formatOf(mode: GroupingMode): string {
  const commits = [{ id: 'commit-1', message: '…', explanation: '…', hunks: [0, 2] }]
  const branch =
    mode === 'commits'
      ? { id: 'default', name: '', title: '', description: '' }
      : { id: 'branch-1', name: 'feat/example', title: '…', description: '…' }
  return `<output>${JSON.stringify({ branches: [{ ...branch, commits }] })}</output>`
}

export function groupingSystemPrompt({
  mode,
  strategy,
  conventionsFragment,
}: Pick<GroupOptions, 'mode' | 'strategy' | 'conventionsFragment'>): string {
  const plainMessages =
    mode === 'commits'
      ? 'The first line of a message is under 50 characters and in the imperative mood ("Add", "Fix", "Update").'
      : 'The first line of a message is under 50 characters and in the third-person singular present tense ("Fixes", "Adds", "Improves").'
  // Numbers are added at the end, so a rule can be inserted or moved without renumbering the
  // others.
  const rules = [
    'Group related hunks by purpose. All hunks of a renamed file share one commit.',
    'Every input hunk index is in exactly one commit: no omissions, no duplicates. Use the `index` values exactly as shown; they need not be contiguous. Never renumber them.',
    'Each commit has a unique id, such as "commit-1" and "commit-2".',
    'No empty commits: each has at least one hunk.',
    `${conventionsFragment ? `Messages follow the repository's conventions:\n${conventionsFragment}` : plainMessages} Give one sentence of explanation for each commit.`,
  ].map((rule, at) => `${at + 1}. ${rule}`)
  const paragraph = strategy.commitGranularity && granularity[strategy.commitGranularity]
  if (mode === 'commits')
    return joinBlocks(
      `You organise code changes into commits. ${dataRule}`,
      `## Rules\n${rules.join('\n')}`,
      paragraph,
      `## Output\nJSON in an <output> element, with the single default branch, such as:\n${formatOf(mode)}\n${closingRule(mode)}`,
    )
  // "Shown above" refers to the conventions inside the last commit rule, so the commit rules have
  // to stay ahead of the branch guidelines.
  const naming = conventionsFragment
    ? "Branches follow the repository's naming conventions shown above."
    : 'Names are descriptive.'
  return joinBlocks(
    `You organise code changes into commits and branches. ${dataRule}`,
    `## Commit rules\n${rules.join('\n')}`,
    paragraph,
    `## Branch guidelines\n- Each commit belongs to exactly one branch.\n- Each branch has a descriptive name, a short pull-request title under 72 characters in the imperative mood, and at least one commit. ${naming}\n- Changes that address the same pattern across files belong in one branch.\n- ${mergeOrder}\n- ${branchGuidelines[strategy.branchSplitting]}`,
    `## Output\nJSON in an <output> element. Each branch needs a unique id and a non-empty name, such as:\n${formatOf(mode)}\n${closingRule(mode)}`,
  )
}

/**
 * Ends every repair prompt of this step, whether the shape of the answer was wrong or its content.
 */
const reminderOf = (mode: GroupingMode) =>
  `The structure of your answer was invalid. Answer in exactly this format${mode === 'commits' ? ', with the single branch whose id is "default" and whose name and description are empty' : ''}:\n${formatOf(mode)}\n${closingRule(mode)}\n${onlyOutput}`

/**
 * For a run without a session: the model has seen nothing yet, so the hunks, the original commits
 * and the context all have to be in here.
 */
function standalonePrompt(options: GroupOptions, hunksJson: string): string {
  const { hunks, mode, branchName, baseBranch, commitMessages, commitOrder, instructions } = options
  // Spelled out because indices may have gaps: three hunks may well be 0, 3 and 7, and a model
  // told only the count could answer with 0, 1 and 2.
  const indices = hunks.map(({ index }) => index).join(', ')
  const about = [branchName && `Branch: ${branchName}`, baseBranch && `Base: ${baseBranch}`, ...issueLines(options)]
  // Absent values have to go before the dash is added, or they would show up as lines such as "-
  // undefined".
  const lines = about.filter(Boolean).map((line) => `- ${line}`)
  return joinBlocks(
    `Organise these ${hunks.length} hunks into ${mode === 'commits' ? 'commits' : 'commits and branches'}. Their indices are ${indices}. Use every one of them exactly once.`,
    element('hunks', hunksJson),
    lines.length > 0 && `Context:\n${lines.join('\n')}`,
    commitMessages.length > 0 &&
      `These are the messages of the original commits. Take their intent, and match their style.\n${element('commit_messages', JSON.stringify(commitMessages))}`,
    commitOrder.length > 0 && `The original order of the commits: ${JSON.stringify(commitOrder)}`,
    renderAuthoringContext(options.authoring),
    instructions &&
      `Follow these instructions carefully, but do not deviate from the output structure:\n${instructions}`,
    `${closingRule(mode)} ${onlyOutput}`,
  )
}

/**
 * Holds no hunks and speaks of "your analysis", so it makes sense only in a session where the
 * model has already seen and analysed the change.
 */
function followUpPrompt({ mode, strategy, conventionsFragment, commitMessages, instructions }: GroupOptions): string {
  return joinBlocks(
    mode === 'commits'
      ? 'Now organise the hunks into commits, based on your analysis. Each hunk is in exactly one commit.'
      : 'Now organise the hunks into commits and branches, based on your analysis. Each hunk is in exactly one commit, and each commit in exactly one branch.',
    strategy.commitGranularity && granularity[strategy.commitGranularity],
    mode === 'branches' &&
      `${followUpStrategy[strategy.branchSplitting]}\n${mergeOrder} Documentation for utilities, for example, belongs with or after those utilities.`,
    conventionsFragment && `The repository's conventions:\n${conventionsFragment}`,
    commitMessages.length > 0 &&
      `Match the style of the original commit messages:\n${element('commit_messages', JSON.stringify(commitMessages))}`,
    instructions && `Additional instructions:\n${instructions}`,
    `Answer in this format:\n${formatOf(mode)}\n${closingRule(mode)} ${onlyOutput}`,
  )
}

/**
 * `missing` has the indices that no commit mentions, in ascending order, and is empty when the
 * grouping is complete.
 */
type CheckedGrouping = { branches: ComposedBranch[]; missing: number[] }

/** Valid also with forgotten hunks, which are then named. */
export function checkGrouping(
  answer: string,
  { hunks, mode, existingBranchNames }: Pick<GroupOptions, 'hunks' | 'mode' | 'existingBranchNames'>,
): AnswerCheck<CheckedGrouping> {
  // The callback runs only on data that fits the schema, so there is at least one branch here. A
  // branch without commits or a commit without hunks still fits, and is caught below.
  return readAnswer(answer, groupingSchema, reminderOf(mode), ({ branches: answered }) => {
    const known = new Set(hunks.map(({ index }) => index))
    const seen = new Set<number>()
    // One set for all branches, as commit ids have to be unique over the whole answer:
    // `placeMissingHunks` finds a commit by its id alone, and would add a hunk to both bearers of
    // a shared id.
    const ids = new Set<string>()
    const errors: string[] = []
    for (const { id, commits } of answered) {
      if (commits.length === 0) errors.push(`Branch '${id}' has no commit`)
      for (const commit of commits) {
        if (ids.has(commit.id)) errors.push(`Commit id '${commit.id}' is used more than once`)
        if (commit.hunks.length === 0) errors.push(`Commit '${commit.id}' has no hunk`)
        ids.add(commit.id)
        for (const index of commit.hunks) {
          // With hunks 0 to 2 and commits holding [0, 1] and [1, 5], this reports hunk 1 as used
          // more than once and hunk 5 as nonexistent.
          if (!known.has(index)) errors.push(`Hunk ${index} does not exist`)
          else if (seen.has(index)) errors.push(`Hunk ${index} is used more than once`)
          seen.add(index)
        }
      }
    }
    // The schema has ruled out zero branches, so this catches two or more.
    if (mode === 'commits' && answered.length !== 1) errors.push('There must be exactly one branch')
    if (mode === 'branches') {
      if (new Set(answered.map(({ id }) => id)).size < answered.length) errors.push('Branch ids are not unique')
      const names = answered.map(({ name }) => name)
      errors.push(...findNameFaults(names, existingBranchNames).map((fault) => `Choose another branch name: ${fault}`))
    }
    // Faults are gathered first and returned together, so that one repair prompt can name them
    // all.
    if (errors.length > 0)
      return {
        valid: false,
        errors,
        repairPrompt: `${errors.map((error) => `- ${error}`).join('\n')}\n${reminderOf(mode)}`,
      }
    // The fixed id and name are spread after the answered ones and so replace them: in 'commits'
    // mode a model that named its branch otherwise is corrected rather than refused. Title and
    // description stay as answered.
    const branches = answered.map(({ commits, ...branch }) => ({
      ...branch,
      ...(mode === 'commits' && { id: 'default', name: '' }),
      commits: commits.map(({ hunks: own, ...commit }) => ({ ...commit, hunkIndices: own.toSorted(byNumber) })),
    }))
    // With hunks 0 to 3 known and 0 and 2 seen, `missing` is [1, 3].
    return { valid: true, result: { branches, missing: [...known.difference(seen)].toSorted(byNumber) } }
  })
}

/** Puts hunks that can't be parted into the first of their commits. A commit that has none left goes. */
export function joinInseparable(branches: ComposedBranch[], hunks: readonly ComposeHunk[]): ComposedBranch[] {
  // A commit's position in this flat list decides which one is "first", across branches as well. A
  // hunk can therefore move to a commit of an earlier branch.
  const commits = branches.flatMap((branch) => branch.commits)
  const placeOf = new Map(commits.flatMap(({ hunkIndices }, at) => hunkIndices.map((index) => [index, at])))
  for (const group of findInseparable(hunks)) {
    // If hunk 2 is in the commit at position 3 and hunk 5 in the one at position 1, both end up at
    // position 1. A hunk without a commit counts as Infinity, so it never decides the place.
    const first = group.reduce((least, { index }) => Math.min(least, placeOf.get(index) ?? Infinity), Infinity)
    // Still Infinity means that no hunk of the set is in a commit, and then nothing is moved.
    if (first < Infinity) for (const { index } of group) placeOf.set(index, first)
  }
  const placed = Map.groupBy(placeOf.keys(), (index) => placeOf.get(index)!)
  // Keyed by the commit object, not its id. The lookup below walks the same `branches`, so it
  // finds an entry for each commit. The commits are copied, and the input stays as it was.
  const withPlaced = new Map(
    commits.map((commit, at) => [commit, { ...commit, hunkIndices: (placed.get(at) ?? []).toSorted(byNumber) }]),
  )
  // A branch that loses its last commit this way is dropped too.
  return branches
    .map((branch) => ({
      ...branch,
      commits: branch.commits
        .map((commit) => withPlaced.get(commit)!)
        .filter(({ hunkIndices }) => hunkIndices.length > 0),
    }))
    .filter((branch) => branch.commits.length > 0)
}

export async function group(options: GroupOptions): Promise<StepOutcome<Grouping> & { hunksCondensedCount: number }> {
  const { hunks, mode, session } = options
  // Tested before the session is looked at, so an empty list throws even when the step is already
  // done.
  if (hunks.length === 0) throw new ComposeInputError("No hunks provided: supply 'hunks'")
  const done = session?.completedSteps.group
  if (session && done) return { ...alreadyDone(session, done), hunksCondensedCount: 0 }
  // Built before the prompt, because its length is passed to `fitHunksToBudget`.
  const system = groupingSystemPrompt(options)
  const { prompt, hunksCondensedForBudget } = session
    ? { prompt: followUpPrompt(options), hunksCondensedForBudget: 0 }
    : fitHunksToBudget({
        ...options,
        assemble: (hunksJson) => standalonePrompt(options, hunksJson),
        systemPromptChars: system.length,
      })
  // The call that places forgotten hunks happens inside `check`, apart from the step's own calls.
  // Its usage is gathered here and added to the outcome once `runStep` is through.
  const repairUsage: ModelUsage = {}
  const outcome = await runStep<Grouping>(options, {
    name: 'group',
    system,
    prompt,
    // The test that costs nothing comes first, so the extra model call is made only for a grouping
    // whose sole fault is forgotten hunks.
    async check(answer) {
      const checked = checkGrouping(answer, options)
      if (!checked.valid) return checked
      const { branches, missing } = checked.result
      const placed =
        missing.length === 0
          ? { branches, repairs: [] }
          : await placeMissingHunks(options, { branches, mode, hunks, missing }, repairUsage)
      // Joining has to follow the placing, since a hunk placed just now may be inseparable from
      // one in another commit.
      if (placed) return { valid: true, result: { ...placed, branches: joinInseparable(placed.branches, hunks) } }
      // The targeted call didn't help or wasn't allowed, so the model is told which hunks are left
      // and asked for the grouping again.
      const left = `Hunks in no commit: ${missing.join(', ')}`
      return { valid: false, errors: [left], repairPrompt: `${left}\n${reminderOf(mode)}` }
    },
    // The same key that `done` is read from above, and where `order` looks for branches when it is
    // given none.
    complete: (result) => ({ group: result }),
  })
  addUsage(outcome.usage, repairUsage)
  return { ...outcome, hunksCondensedCount: hunksCondensedForBudget }
}
