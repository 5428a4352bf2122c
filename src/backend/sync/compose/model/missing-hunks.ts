/*
 * Repairs a grouping that is sound except for a few hunks in no commit. `placeMissingHunks`
 * decides whether a small extra question is worthwhile, asks it in a new model session, and merges
 * the answer into copies of the branches. `readAssignments` accepts only an answer that gives each
 * missing hunk exactly one existing commit, so a repair succeeds as a whole or not at all. On
 * failure the result is undefined, and the caller has to find another way.
 */
import type { ComposeHunk } from '../hunks.ts'
import type { ComposedBranch } from '../plan.ts'
import { onlyOutput } from './analyze.ts'
import { assignmentsSchema, byNumber, readOutput } from './answers.ts'
import { element, estimateTokens, hunkForm, startingMode } from './prompt-inputs.ts'
import { addUsage, type StepOptions } from './run-step.ts'
import type { ModelUsage } from '#backend/sync/ai/model-session.ts'

export type GroupingMode = 'commits' | 'branches'

/** Hunks that a grouping forgot, and where they went. */
export interface RepairRecord {
  kind: 'missing-hunks'
  hunkIndices: number[]
  detail: string
}

/**
 * `repairs` is empty when the model's own grouping left nothing out.
 */
export interface Grouping {
  branches: ComposedBranch[]
  repairs: RepairRecord[]
}

interface MissingHunks {
  branches: ComposedBranch[]
  mode: GroupingMode
  hunks: readonly ComposeHunk[]
  missing: readonly number[]
}

/** Asks where a few forgotten hunks belong, which costs far less than another grouping. Undefined when that didn't help. */
export async function placeMissingHunks(
  options: StepOptions,
  { branches, mode, hunks, missing }: MissingHunks,
  usage: ModelUsage,
): Promise<Grouping | undefined> {
  // Has fewer entries than `missing` if an index belongs to no hunk; the comparison of lengths
  // below then prevents the call.
  const forgotten = hunks.filter(({ index }) => missing.includes(index))
  const commits = branches.flatMap((branch) =>
    branch.commits.map(({ id, message }) => ({
      id,
      message,
      ...(mode === 'branches' && { branch: branch.name, branchTitle: branch.title }),
    })),
  )
  // Up to a quarter of the hunks may be missing, but two are always allowed: 5 of 20, and 2 of 6,
  // where a quarter would be 1.5.
  const mayAsk = missing.length <= Math.max(2, hunks.length / 4) && forgotten.length === missing.length
  // Without a commit there is nothing to choose from, and `missingHunksPrompt` would fail on
  // `commits[0]`.
  if (!mayAsk || commits.length === 0) return undefined

  const assemble = (condensed: boolean) =>
    missingHunksPrompt(
      forgotten.map((hunk) => hunkForm(hunk, startingMode(hunk, { ...options, condensed }), options)),
      commits,
      missing,
      mode,
    )
  const full = assemble(options.condensed)
  // Condenses only when the prompt as configured exceeds the budget. The condensed one is sent
  // without being measured again.
  const prompt = estimateTokens(full.length) > options.inputTokenBudget ? assemble(true) : full
  options.onProgress('group (placing forgotten hunks)')
  // A new session knows nothing of the conversation so far, so the prompt has to carry both the
  // hunks and the commits.
  const answer = await options.model
    .createSession()
    .generate({ messages: [{ role: 'user', content: prompt }], signal: options.signal })
  // Counted before the answer is judged, so that a useless answer shows in the usage too.
  addUsage(usage, answer.usage)
  const placed = readAssignments(answer.text, missing, new Set(commits.map(({ id }) => id)))
  // The error list goes no further: there is no second try here.
  if (!(placed instanceof Map)) return undefined

  const repaired = branches.map((branch) => ({
    ...branch,
    commits: branch.commits.map((commit) => {
      // If hunk 3 was placed in a commit that has [0, 5], the commit becomes [0, 3, 5].
      const added = [...placed].flatMap(([index, commitId]) => (commitId === commit.id ? [index] : []))
      return { ...commit, hunkIndices: [...commit.hunkIndices, ...added].toSorted(byNumber) }
    }),
  }))
  const hunkIndices = missing.toSorted(byNumber)
  const places = hunkIndices.map((index) => `hunk ${index} → ${placed.get(index)}`).join('; ')
  const detail = `Placed ${missing.length} unassigned hunk(s) via a targeted repair call: ${places}`
  return { branches: repaired, repairs: [{ kind: 'missing-hunks', hunkIndices, detail }] }
}

/** The commit of each hunk, or what is wrong with the answer. */
export function readAssignments(
  answer: string,
  missing: readonly number[],
  commitIds: ReadonlySet<string>,
): Map<number, string> | string[] {
  const read = readOutput(answer, assignmentsSchema)
  if (read.is === 'absent') return ['Repair response has no <output> tag']
  if (read.is === 'malformed') return [`Repair response is not valid JSON: ${read.reason}`]
  if (read.is === 'misshapen') return read.issues.map((issue) => `Repair response ${issue}`)

  const errors: string[] = []
  const placed = new Map<number, string>()
  // Only an entry that passes all three tests is recorded, so `placed` never holds a foreign hunk
  // or an unknown commit.
  for (const { hunkIndex, commitId } of read.data.assignments) {
    if (!missing.includes(hunkIndex))
      errors.push(`Repair assigned hunk ${hunkIndex}, which was not one of the unassigned hunks`)
    else if (placed.has(hunkIndex)) errors.push(`Repair assigned hunk ${hunkIndex} more than once`)
    else if (!commitIds.has(commitId)) errors.push(`Repair assigned hunk ${hunkIndex} to unknown commit '${commitId}'`)
    else placed.set(hunkIndex, commitId)
  }
  // A hunk sent to an unknown commit counts as left over too, and so yields two errors.
  const left = missing.filter((index) => !placed.has(index))
  if (left.length > 0) errors.push(`Repair left hunks unassigned: ${left.join(', ')}`)
  return errors.length > 0 ? errors : placed
}

function missingHunksPrompt(
  forms: readonly object[],
  commits: readonly { id: string }[],
  missing: readonly number[],
  mode: GroupingMode,
): string {
  // Made from a real hunk and a real commit id, so that the example has values the model may use.
  // It needs both lists to be non-empty.
  const example = { assignments: [{ hunkIndex: missing[0], commitId: commits[0]!.id }] }
  return [
    `A grouping of code changes into commits left ${missing.length} hunk(s) unassigned. Say which existing commit each belongs to. Do not regroup anything: the commits are fixed, and every other hunk is assigned.`,
    ...(mode === 'branches'
      ? [
          'Each commit sits on the branch that it names. First choose the branch whose work the hunk belongs to, then the commit.',
        ]
      : []),
    element('unassigned_hunks', JSON.stringify(forms)),
    element('commits', JSON.stringify(commits)),
    `Give exactly one entry for each unassigned hunk (${missing.join(', ')}, and no others), each with one of the commit ids above:\n<output>\n${JSON.stringify(example, null, 2)}\n</output>`,
    onlyOutput,
  ].join('\n\n')
}
