/*
 * Checks a set of resolutions as a whole and gathers the findings in one result. Depending on
 * `config.fix`, it either runs the checks and the validator once or leaves both to the fix pass,
 * falling back to the plain checks if that fails. Text findings and those that the resolutions
 * already carry are merged in at the end. One memory of git reads serves the whole run.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ToolModelSession } from '#backend/sync/ai/model-session.ts'
import type {
  ConflictContext,
  ConflictGitPort,
  FileResolution,
  ResolutionFailure,
  ResolverConfig,
} from '../conflicts/conflict.ts'
import type { ResolutionBudget } from '../fix/budget.ts'
import { runFixPass } from '../fix/fix-pass.ts'
import { mergeFindings, type DetectionResult } from './detection-result.ts'
import { buildDetectionScope, carriesText } from './detection-scope.ts'
import {
  findTextIssues,
  joinSetValidation,
  runPostMergeChecks,
  validateResolvedSet,
  type CheckPorts,
} from './post-merge-checks.ts'

export interface DetectionOptions extends CheckPorts {
  git: ConflictGitPort
  model: ToolModelSession
  config: ResolverConfig
}

/** Looks for what the decisions broke. With `fix`, the model mends it, and entries of `resolutions` are replaced. */
export async function runDetectionPass(
  resolutions: FileResolution[],
  context: ConflictContext,
  failures: readonly Pick<ResolutionFailure, 'filePath'>[],
  skipped: readonly { filePath: string }[],
  moreExcluded: readonly string[],
  budget: ResolutionBudget,
  given: DetectionOptions,
): Promise<DetectionResult> {
  const { validator, config, onProgress, signal } = given
  // The wrapped port replaces the given one in `options`, and so in `checkOptions`, which lets the
  // checks and the fix pass share what was read.
  const options = { ...given, git: rememberReads(given.git) }
  // Marked as errored, so that the empty list isn't taken for a set without problems.
  if (signal?.aborted)
    return { findings: [], checks: { referenceIntegrity: 'errored', structural: 'errored', validator: 'errored' } }
  // Paths that failed, were skipped or were retired by a resolution have no result to check.
  const excludePaths = new Set([
    ...[...failures, ...skipped].map(({ filePath }) => filePath),
    ...resolutions.flatMap(({ retiredPaths = [] }) => retiredPaths),
    ...moreExcluded,
  ])
  const checkOptions = { ...options, excludePaths, maxScopeFiles: config.maxDetectionScopeFiles }

  async function detect(): Promise<DetectionResult> {
    if (!config.fix) {
      const detection = await runPostMergeChecks(resolutions, context, checkOptions)
      const scope = await buildDetectionScope(resolutions, context, checkOptions)
      return joinSetValidation(detection, await validateResolvedSet(resolutions, scope, options))
    }
    try {
      return await runFixPass(resolutions, context, { ...options, budget, excludePaths })
    } catch (err) {
      // A cancelled run has to end here; otherwise it would be announced as a failed fix and start
      // the checks again.
      if (isCancellation(err) || signal?.aborted) throw err
      onProgress({ type: 'fix:failed', reason: errorMessage(err) })
      // The checks run on `resolutions` as they stand after the failed pass. Their findings are
      // kept, but the statuses stay errored because the pass didn't complete.
      const { findings, scope } = await runPostMergeChecks(resolutions, context, checkOptions)
      const validatorStatus = validator ? 'errored' : 'skipped-no-validator'
      return {
        findings,
        checks: { referenceIntegrity: 'errored', structural: 'errored', validator: validatorStatus },
        scope,
      }
    }
  }

  const result = await detect()
  // Must follow `detect`, since the fix pass may have replaced entries, and the scope has to match
  // the content that is checked next.
  const scope = await buildDetectionScope(resolutions, context, checkOptions)
  const textFindings = resolutions
    .filter(carriesText)
    .flatMap(({ filePath, content }) =>
      findTextIssues(filePath, content, { ours: scope?.ours.get(filePath), theirs: scope?.theirs.get(filePath) }),
    )
  // Findings attached to single resolutions earlier would otherwise be missing from the result.
  const own = resolutions.flatMap(({ findings = [] }) => findings)
  return { ...result, findings: mergeFindings([...result.findings, ...textFindings, ...own]) }
}

/** The sides stay as they are while the checks run, and each round compares with them again. */
function rememberReads(git: ConflictGitPort): ConflictGitPort {
  // Holds promises rather than texts, so equal reads that overlap share one git process.
  const answers = new Map<string, Promise<string>>()
  return {
    ...git,
    exec(args, options) {
      // Other commands go through to git each time.
      if (args[0] !== 'cat-file' && args[0] !== 'diff') return git.exec(args, options)
      // The input belongs to the key because `cat-file` can take its object names from there, with
      // the same arguments for different objects.
      const key = JSON.stringify([args, options?.stdin])
      return answers.getOrInsertComputed(key, () => git.exec(args, options))
    },
  }
}
