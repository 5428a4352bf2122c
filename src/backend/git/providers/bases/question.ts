import { throwIfCancelled } from '#common/async/cancellation.ts'
import { isPassThroughError } from '#backend/git/process/errors.ts'
import type { GitArgument, GitPriority, GitRunOptions } from '#backend/git/process/run-options.ts'
import type { SubProviderContext } from '../context.ts'
import { cachingOfCommits } from '../refs/commit-answers.ts'
import { branchRefsOf, findRef, type RefList } from '../refs/ref-list.ts'
import { commitAnswerTtlMs } from '../refs/refs.ts'
import type { BaseMemos } from './memos.ts'
import type { BaseInputs } from './types.ts'

/** What every step of one question about a base works with. */
export interface BaseQuestion extends Pick<SubProviderContext, 'git' | 'cache' | 'provider'> {
  memos: BaseMemos
  repoPath: string
  commonPath: string
  /** Read once, so that all steps see the same refs. */
  refs: RefList
  priority: GitPriority | undefined
  signal: AbortSignal | undefined
  /** False once an input could not be read reliably: the answer then holds only until the next read. */
  pinnable: boolean
}

/** A question about one commit's base, filled in as the inference runs. */
export interface BaseInferenceContext extends BaseQuestion {
  /** The commit that is measured. */
  from: string
  /** The full refs that were consulted. One that does not exist counts too: it may appear. */
  dependsOn: Set<string>
  inputs: BaseInputs
}

/** Looks a name up, and notes that the answer depends on it. */
export function consultRef({ refs, dependsOn }: BaseInferenceContext, name: string) {
  const record = findRef(refs, name)
  for (const ref of branchRefsOf(name)) {
    dependsOn.add(ref)
    if (ref === record?.name) return record
  }
  if (record) dependsOn.add(record.name)
  return record
}

/** For the `catch` of a step that may be skipped. */
export const unreliable =
  (question: BaseQuestion) =>
  (err: unknown): undefined => {
    throwIfCancelled(question.signal)
    if (isPassThroughError(err) && !(err instanceof Error && err.name === 'CancellationError')) throw err
    question.pinnable = false
  }

/** Runs a read that names only commits and full refs, so that all worktrees can share its answer. */
export function runShared(question: BaseQuestion, options: GitRunOptions, ...args: GitArgument[]) {
  const { git, cache, commonPath, repoPath, priority, signal } = question
  const caching = { cache: cache.gitResults, commonPath, options: { accessTTL: commitAnswerTtlMs } }
  return git.run({ cwd: repoPath, priority, cancellation: signal, caching, ...options }, ...args)
}

/** Runs a read that names only commits, whose answer therefore never changes. */
export const runOnCommits = async (question: BaseQuestion, options: GitRunOptions, ...args: GitArgument[]) =>
  runShared(
    question,
    { caching: await cachingOfCommits(question, question.repoPath, question.refs), ...options },
    ...args,
  )

/** The lines of an uncached read; nothing when git fails. */
export async function readLines(question: BaseQuestion, args: string[], stdin?: string): Promise<string[] | undefined> {
  const { git, repoPath, priority, signal } = question
  const { stdout, exitCode } = await git.run(
    { cwd: repoPath, priority, cancellation: signal, stdin, errors: 'ignore' },
    ...args,
  )
  throwIfCancelled(signal)
  return exitCode === 0 ? stdout.split('\n').filter(Boolean) : undefined
}
