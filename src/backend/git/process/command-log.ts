/*
 * Turns what happens to git commands into log lines. One half builds hooks that warn, through a
 * logger they are given, of slow, queued and aborted commands. The other half writes one line for
 * a finished command to the shared log and another to an output channel, if there is one. Only the
 * hooks keep state between calls, and only for queue warnings.
 */
import { redactSecrets } from '#backend/foundation/crash-privacy/redact-secrets.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { QueueName } from './command-queue.ts'
import { flattenGitMessage } from './error-patterns.ts'
import { CancelledRunError } from './errors.ts'
import { logFailure } from './failure-level.ts'

export type SlownessCategory = 'read' | 'write' | 'network'

export interface GitRunnerHooks {
  onSlowCommand(report: {
    operation: string
    cwd: string | undefined
    duration: number
    eventLoopDelay?: number
    slownessCategory?: SlownessCategory
  }): void
  onSlowQueue(report: {
    priority: QueueName
    waitMs: number
    active: number
    queued: number
    maxConcurrent: number
  }): void
  onAborted(report: { operation: string; reason: string; duration: number; timeout: number }): void
}

export const slowCommandMs = 2000
const notableQueueMs = 100
const queueWarningWindowMs = 30_000

export function createGitLogHooks(logger: ScopedLogger): GitRunnerHooks {
  // Minus infinity lets the first wait through, however soon after the start it comes.
  let warnedAt = -Infinity
  let heldBack = 0
  return {
    onSlowCommand: ({ operation, cwd, duration, eventLoopDelay, slownessCategory }) =>
      logger.warn('slow git command', {
        operation,
        repoPath: cwd,
        durationMs: duration,
        ...(eventLoopDelay !== undefined && { eventLoopDelayMs: eventLoopDelay }),
        ...(slownessCategory && { slownessCategory }),
      }),
    onSlowQueue(report) {
      // At most one warning per window. After a warning at 0 s, waits at 5 s and 20 s are only
      // counted, and one at 31 s is logged with `alsoWaitedSinceLast: 2`. Waits held back stay
      // unreported until a later one gets through.
      if (performance.now() - warnedAt < queueWarningWindowMs) {
        heldBack++
        return
      }
      logger.warn('git command waited in queue', { ...report, ...(heldBack > 0 && { alsoWaitedSinceLast: heldBack }) })
      warnedAt = performance.now()
      heldBack = 0
    },
    onAborted: ({ operation, reason, duration, timeout }) =>
      logger.warn('git command aborted', { operation, reason, durationMs: duration, timeoutMs: timeout }),
  }
}

export interface CompletedCommand {
  command: string
  failure: Error | undefined
  /** With the wait in the queue. */
  totalMs: number
  runMs: number
  /** The command never left the queue. */
  waiting: boolean
  eventLoopDelayMs: number
  correlationKey: string | undefined
}

/** An output channel that gets a line of its own for every command. */
export type CommandChannel = Pick<ScopedLogger, 'info' | 'error'>

export function logGitCommandComplete(completed: CompletedCommand, channel: CommandChannel | undefined): void {
  const { failure, totalMs, runMs, waiting, eventLoopDelayMs, correlationKey } = completed
  // Time in the queue counts: 1950 ms of waiting and 100 ms of running make 2050 ms, which is
  // slow. Exactly 2000 ms is not.
  const slow = totalMs > slowCommandMs
  // A total of 350 ms with 200 ms of running adds `queued 150ms`. Without any running time no such
  // note is made, and the entries that came out false are filtered away.
  const notes = [
    slow && 'slow',
    waiting ? 'waiting' : runMs > 0 && totalMs - runMs >= notableQueueMs && `queued ${totalMs - runMs}ms`,
    slow && eventLoopDelayMs > 0 && `event loop delayed ${eventLoopDelayMs}ms`,
  ].filter(Boolean)
  const annotations = notes.length > 0 ? ` (${notes.join(', ')})` : ''
  const command = redactSecrets(completed.command)
  const caller = correlationKey ? `\u2190${correlationKey}` : ''
  const tag = caller ? `GIT:${caller}` : 'GIT'
  const time = `${slow ? '*' : ''}${totalMs}ms`

  // `logFailure` chooses the level itself, so a repository that is gone is told as info, not as an
  // error.
  if (failure) logFailure(failure, `[${tag}] ${command} \u00b7 ${describe(failure)} [${totalMs}ms]${annotations}`)
  else Logger.log(slow ? 'warn' : 'info', undefined, `[${tag} ${time}] ${command} [${time}]${annotations}`)
  const line = `[${caller && `${caller} `}${time}] ${command}${annotations}`
  if (failure) channel?.error(`${line} \u2022 FAILED\n${String(failure)}`)
  else channel?.info(`${line} \u2022 completed`)
}

function describe(failure: Error): string {
  if (!(failure instanceof CancelledRunError)) return flattenGitMessage(failure.message)
  return `cancelled (${failure.reason === 'aborted' ? 'cancellation' : failure.reason})`
}
