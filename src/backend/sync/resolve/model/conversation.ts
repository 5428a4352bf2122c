/*
 * Keeps one message history with a model and answers its tool calls until it replies in words.
 * Each ask adds to the same messages and the same step count, so the step limit holds for the
 * conversation and not for a single question. Callers have to await one ask before the next, or
 * their messages would mix.
 */
import type { ToolMessage, ToolModelSession } from '#backend/sync/ai/model-session.ts'
import type { ReportProgress, ResolverConfig, RunMetrics } from '../conflicts/conflict.ts'
import { toLastStep } from './last-step.ts'
import { answerToolCall, type LookUp } from './look-ups.ts'
import { callModelWithRetries } from './model-calls.ts'

interface ConversationParts {
  model: ToolModelSession
  system: string
  lookUps: readonly LookUp[]
  /** Calls with tools. After them the model has to answer from what it knows. */
  maxSteps: number
  config: Pick<ResolverConfig, 'modelCallTimeoutMs' | 'temperature'>
  onProgress: ReportProgress
  /** Before each call of the model. */
  onCall?: () => void
  signal: AbortSignal | undefined
}

export interface Conversation {
  /** Says something to the model, and answers its next words. It may look things up first. */
  ask(message: string): Promise<string>
  readonly metrics: RunMetrics
}

export function startConversation(parts: ConversationParts): Conversation {
  const { model, system, lookUps, maxSteps, config, onProgress, onCall, signal } = parts
  const metrics: RunMetrics = { stepCount: 0, retryCount: 0 }
  let messages: ToolMessage[] = []
  let mayLookUp = lookUps.length > 0

  return {
    metrics,
    async ask(message) {
      messages.push({ role: 'user', content: message })
      for (;;) {
        // With a limit of 8, eight calls offer tools and the ninth doesn't. The history is
        // rewritten just once, because mayLookUp stays false for later questions.
        if (mayLookUp && metrics.stepCount >= maxSteps) {
          mayLookUp = false
          messages = toLastStep(messages)
        }
        onCall?.()
        // Counts a call once however often it is retried; the retries go to retryCount.
        metrics.stepCount++
        const tools = mayLookUp
          ? lookUps.map(({ name, description, parameters }) => ({ name, description, parameters }))
          : []
        const { text, toolCalls } = await callModelWithRetries(
          model,
          { system, messages, tools, temperature: config.temperature, signal },
          config.modelCallTimeoutMs,
          (retry) => {
            metrics.retryCount++
            onProgress({ type: 'model:retry', ...retry })
          },
        )
        // Without tools on offer, the text is final even if the model still names some calls.
        if (!mayLookUp || toolCalls.length === 0) {
          // Endpoints refuse a history with an empty message.
          messages.push({ role: 'assistant', content: text || '(no answer)' })
          return text
        }
        messages.push({ role: 'assistant', content: text, toolCalls })
        // Each call gets a message under its own id before the model is asked again, so that no
        // call in the history lacks its result.
        for (const call of toolCalls) {
          const content = await answerToolCall(lookUps, call, signal)
          messages.push({ role: 'tool', toolCallId: call.id, content })
        }
      }
    },
  }
}
