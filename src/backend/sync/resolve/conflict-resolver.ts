/*
 * Runs a model over the conflicts of one branch sync and afterwards tells a reviewer what came of
 * it. Each call of `start` opens a run with its own outputs, records, fix budget and model
 * session. `handleConflicts` adds one output and one record for each resolved round, and `review`
 * sums them up once the result commit exists. So `review` belongs after the last round: it reports
 * what the rounds have pushed by then.
 */
import type { SyncProgressEvent, SyncResolution, SyncRunSummary } from '#common/git/branch-sync.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { createConflictFilePort, type SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { ModelEndpoints } from '../ai/model-endpoints.ts'
import { createModelPort } from '../ai/model-port.ts'
import type { ToolModelSession } from '../ai/model-session.ts'
import type { ConflictHandler } from '../engine/conflict-rounds.ts'
import { jsonValidator } from './checks/project-validator.ts'
import type { ReportProgress, ResolverConfig } from './conflicts/conflict.ts'
import { createResolutionBudget } from './fix/budget.ts'
import { resolveRound } from './resolve-round.ts'
import { attachResultVersions, type RoundRecord } from './review/file-versions.ts'
import { summarizeSyncRun, type ResolutionOutput } from './review/run-summary.ts'
import type { SourceParser } from './source/source-analysis.ts'

interface ResolverParts {
  lib: GitLibrary
  endpoints: Pick<ModelEndpoints, 'isConfigured' | 'resolve'>
  parser: SourceParser
  logger: ScopedLogger
}

interface ResolutionRunOptions {
  /** Where the replay runs. */
  worktreePath: string
  guidance: string | undefined
  emitProgress: (event: SyncProgressEvent) => void
  signal: AbortSignal
}

/** What the reviewer gets to see of a run's conflicts. */
export interface RunReview {
  resolutions: SyncResolution[]
  conflictedFiles: number
  /** 0 to 100. */
  confidence: number
  summary?: SyncRunSummary
}

export interface ResolutionRun {
  handler: ConflictHandler
  /** Once the result is there; `port` reads the repository that holds it. */
  review(port: SyncGitPort, repoPath: string, resultSha: string): Promise<RunReview>
}

/** Lets a language model decide conflicts. */
export interface ConflictResolver {
  /** The person has said where a model answers. */
  isAvailable(): boolean
  start(options: ResolutionRunOptions): ResolutionRun
}

/** In calls of the model, for all fixes of one run. */
const fixBudget = 60
const config: ResolverConfig = { fix: true }

export function createConflictResolver({ lib, endpoints, parser, logger }: ResolverParts): ConflictResolver {
  // The event's type becomes the log message, and its other fields go along as data.
  const onProgress: ReportProgress = ({ type, ...event }) => logger.info(`resolver: ${type}`, event)
  return {
    isAvailable: endpoints.isConfigured,
    start({ worktreePath, guidance, emitProgress, signal }) {
      // Both lists grow together, one entry a round, and only after `resolveRound` has returned. A
      // round that throws leaves nothing in the review.
      const outputs: ResolutionOutput[] = []
      const records: RoundRecord[] = []
      // Made once per run and not once per round, so all rounds draw on the same 60 calls.
      const budget = createResolutionBudget(fixBudget)
      /** A run without conflicts asks nobody. */
      let model: ToolModelSession | undefined
      return {
        handler: {
          async handleConflicts(round) {
            // The first round creates the session and later rounds reuse it. If creating it fails,
            // `model` stays undefined and the next round tries again.
            model ??= await createModelPort(endpoints)()
            const { answer, output, record } = await resolveRound(round, {
              repository: lib.forRepo(worktreePath),
              git: createConflictFilePort(worktreePath, round.git, lib),
              model,
              parser,
              validator: jsonValidator,
              config,
              budget,
              userGuidance: guidance,
              onProgress,
              emitProgress,
              signal,
            })
            outputs.push(output)
            records.push(record)
            return answer
          },
        },
        async review(port, repoPath, resultSha) {
          // Without rounds there is no output to sum up and no session to ask, so the answer has
          // full confidence and no `summary`.
          if (outputs.length === 0) return { resolutions: [], conflictedFiles: 0, confidence: 100 }
          const { revision } = lib.forRepo(repoPath)
          // The resolutions are collected below even if this fails, so a failure costs a warning
          // and not the whole review. After an abort the error goes on to the caller.
          await attachResultVersions(port, revision, records, resultSha).catch((err: unknown) => {
            if (signal.aborted) throw err
            logger.warn(`the results of conflicts could not be located: ${errorMessage(err)}`)
          })
          // A file that conflicted in several rounds can appear here several times;
          // `conflictedFiles` counts its path once.
          const resolutions = records.flatMap((record) => record.resolutions)
          return {
            resolutions,
            conflictedFiles: new Set(resolutions.map(({ file }) => file)).size,
            confidence: aggregateConfidence(resolutions),
            summary: await summarizeSyncRun(outputs, model, signal, logger),
          }
        },
      }
    },
  }
}

/** A chain is as sure as its links, but one doubt among many files doesn't make all doubtful. */
function aggregateConfidence(resolutions: readonly SyncResolution[]): number {
  // Skipped files carry no decision, so they don't pull the average down. Confidences of 90 and 61
  // give 75.5, which rounds to 76.
  const decided = resolutions.filter(({ method }) => method !== 'skipped')
  if (decided.length === 0) return 100
  const total = decided.reduce((sum, { confidence }) => sum + confidence, 0)
  return Math.round(total / decided.length)
}
