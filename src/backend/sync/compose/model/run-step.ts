import { randomUUID } from 'node:crypto'
import { CodedError } from '#common/server/coded-error.ts'
import { addModelUsage, type ModelMessage, type ModelSession, type ModelUsage } from '#backend/sync/ai/model-session.ts'
import type { ComposedBranch } from '../plan.ts'
import type { Analysis, AnswerCheck } from './answers.ts'
import type { RepairRecord } from './missing-hunks.ts'
import type { HunkChoice } from './prompt-inputs.ts'

export interface CompletedSteps {
  analyze?: Analysis
  group?: { branches: ComposedBranch[]; repairs: RepairRecord[] }
  order?: { branches: { branchId: string; orderedCommitIds: string[] }[]; rationale: string }
  /** How each branch is divided, by its id. */
  partition?: Record<string, { partitions: NonNullable<ComposedBranch['partitions']>; rationale: string }>
}

/** One conversation through all steps. The endpoint remembers nothing, so each call sends all that was said. */
export interface ComposeSession {
  conversation: ModelSession
  system: string
  messages: readonly ModelMessage[]
  completedSteps: CompletedSteps
}

export interface StepOptions extends HunkChoice {
  model: { createSession(): ModelSession }
  session?: ComposeSession
  /** How often an answer that can't be used is sent back. */
  maxRetries: number
  instructions?: string
  onProgress: (text: string) => void
  signal?: AbortSignal
}

export interface StepOutcome<Result> {
  result: Result
  session: ComposeSession
  usage: ModelUsage
  /** 0 for a step that the session had already. */
  attempts: number
  durationMs: number
  callIds: string[]
}

interface Step<Result> {
  name: keyof CompletedSteps
  /** For a conversation that begins with this step. */
  system: string
  prompt: string
  check: (answer: string) => AnswerCheck<Result> | Promise<AnswerCheck<Result>>
  complete: (result: Result) => CompletedSteps
}

/** Asks until an answer holds. What is wrong with one is the next thing that the model hears. */
export async function runStep<Result>(
  { model, session, maxRetries, onProgress, signal }: StepOptions,
  { name, system, prompt, check, complete }: Step<Result>,
): Promise<StepOutcome<Result>> {
  const startedAt = Date.now()
  const { conversation, messages, completedSteps, ...begun } = session ?? {
    conversation: model.createSession(),
    system,
    messages: [],
    completedSteps: {},
  }
  const said: ModelMessage[] = [...messages, { role: 'user', content: prompt }]
  const usage: ModelUsage = {}
  const callIds: string[] = []
  for (;;) {
    signal?.throwIfAborted()
    onProgress(callIds.length === 0 ? name : `${name} (try ${callIds.length + 1})`)
    callIds.push(`${name}-${randomUUID()}`)
    const answer = await conversation.generate({ system: begun.system, messages: [...said], signal })
    addUsage(usage, answer.usage)
    const checked = await check(answer.text)
    said.push({ role: 'assistant', content: answer.text || '(no answer)' })
    if (checked.valid) {
      const { result } = checked
      const steps = { ...completedSteps, ...complete(result) }
      const next = { conversation, ...begun, messages: said, completedSteps: steps }
      return { result, session: next, usage, attempts: callIds.length, durationMs: Date.now() - startedAt, callIds }
    }
    if (callIds.length > maxRetries) throw unusableAnswer(name, callIds.length, checked.errors)
    said.push({ role: 'user', content: checked.repairPrompt })
  }
}

const unusableAnswer = (step: string, tries: number, errors: readonly string[]) =>
  new CodedError(
    'MODEL_ANSWER_UNUSABLE',
    `The model gave no usable answer to the step '${step}' in ${tries} tries (${errors.slice(0, 3).join('; ')}). Nothing was changed.`,
    { kind: 'unavailable' },
  )

/** A step that the session has is never asked again. */
export const alreadyDone = <Result>(session: ComposeSession, result: Result): StepOutcome<Result> => ({
  result,
  session,
  usage: {},
  attempts: 0,
  durationMs: 0,
  callIds: [],
})

export function addUsage(total: ModelUsage, usage: ModelUsage = {}): void {
  Object.assign(total, addModelUsage(total, usage))
}
