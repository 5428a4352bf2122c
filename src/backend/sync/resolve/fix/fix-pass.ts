/*
 * Runs the checks on the resolved files, sends findings back to the model and repeats that within
 * limits. Files are first fixed for what they show alone, then for problems between files, and
 * last for what the validation of the whole set reports. The steps share the `resolutions` array,
 * whose entries are replaced in place, and one budget that is asked before each fix. Detection is
 * run again after changes, so that the returned findings describe the final texts. At the end,
 * files that still have errors lose confidence.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ToolModelSession } from '#backend/sync/ai/model-session.ts'
import type { DetectionResult } from '../checks/detection-result.ts'
import { buildDetectionScope, carriesText, type DetectionScope, type ScopeOptions } from '../checks/detection-scope.ts'
import {
  checkResolvedFile,
  findingsOf,
  joinSetValidation,
  runPostMergeChecks,
  validateResolvedSet,
  type CheckPorts,
  type SetValidation,
} from '../checks/post-merge-checks.ts'
import type {
  ConflictContext,
  ConflictGitPort,
  FileResolution,
  Finding,
  ResolverConfig,
  Side,
} from '../conflicts/conflict.ts'
import type { ResolutionBudget } from './budget.ts'
import type { FixContext } from './fix-context.ts'
import { capConfidenceForErrors, refineFileForFindings } from './refine-file.ts'

const defaultRounds = 2

export interface FixPassOptions extends CheckPorts {
  model: ToolModelSession
  git: ConflictGitPort
  config: ResolverConfig
  budget: ResolutionBudget
  excludePaths: ReadonlySet<string>
}

type CheckOptions = ScopeOptions & Pick<CheckPorts, 'parser'>

/** Sends what the checks found back to the model, file by file. Entries of `resolutions` are replaced by their fixes. */
export async function runFixPass(
  resolutions: FileResolution[],
  context: ConflictContext,
  { excludePaths, ...options }: FixPassOptions,
): Promise<DetectionResult> {
  const { git, parser, config, signal, budget, onProgress } = options
  const checkOptions = { git, parser, signal, excludePaths, maxScopeFiles: config.maxDetectionScopeFiles }
  const scope = await buildDetectionScope(resolutions, context, checkOptions)
  const fixContext: FixContext = {
    ...options,
    refs: context.refs,
    fileGuidance: context.fileGuidance,
    onBudgetExhausted: () =>
      budget.notifyExhaustedOnce(() =>
        onProgress({ type: 'fix:budget-exhausted', spent: budget.spent(), limit: budget.limit() }),
      ),
  }
  // Comes before the checks across files, so that those run on texts whose own problems have
  // already been worked on.
  await fixFilesAlone(resolutions, scope, fixContext)
  // The same limit holds for both loops below. A configured 0 is kept: both checks still run once,
  // but no round of fixes follows.
  const rounds = { maxRounds: config.crossFileMaxIterations ?? defaultRounds }
  let detection = scope
    ? await runCrossFileFixRounds(resolutions, context, scope, checkOptions, fixContext, rounds)
    : await runPostMergeChecks(resolutions, context, checkOptions)
  const { set, changed } = await runSetValidationRounds(resolutions, scope, fixContext, rounds)
  // The detection from the earlier step was made before the set rounds changed files, so it would
  // be out of date.
  if (changed) detection = await runPostMergeChecks(resolutions, context, checkOptions)
  const joined = joinSetValidation(detection, set)
  // Done last and from the joined findings, because an error that a later round removed must not
  // lower the confidence.
  for (const [index, resolution] of resolutions.entries()) {
    const own = joined.findings.filter(({ location }) => location.file === resolution.filePath)
    resolutions[index] = capConfidenceForErrors(resolution, own)
  }
  return joined
}

const sidesOf = (scope: DetectionScope | undefined, path: string): Partial<Record<Side, string | undefined>> => ({
  ours: scope?.ours.get(path),
  theirs: scope?.theirs.get(path),
})

/** The first step: what a file shows by itself. */
async function fixFilesAlone(
  resolutions: FileResolution[],
  scope: DetectionScope | undefined,
  context: FixContext,
): Promise<void> {
  // The files are all checked before the first fix starts, so these findings describe the state
  // before this step.
  const routed = new Map<string, Finding[]>()
  for (const resolution of resolutions.filter(carriesText)) {
    const { filePath, content } = resolution
    const checks = await checkResolvedFile(filePath, sidesOf(scope, filePath), content, context)
    if (findingsOf(checks).length > 0) routed.set(filePath, findingsOf(checks))
  }
  await fixRoutedFiles(resolutions, routed, scope, context)
}

interface RoundLimits {
  maxRounds: number
}

export async function runCrossFileFixRounds(
  resolutions: FileResolution[],
  context: ConflictContext,
  scope: DetectionScope,
  checkOptions: CheckOptions,
  fixContext: FixContext,
  { maxRounds }: RoundLimits,
): Promise<DetectionResult> {
  // The detection returned belongs to the current texts: a round that changed nothing ends the
  // loop, and one that did is followed by a new detection. A limit of 2 therefore means at most
  // three detections.
  const { budget, onBudgetExhausted, signal } = fixContext
  let detection = await runPostMergeChecks(resolutions, context, checkOptions)
  for (let round = 0; round < maxRounds && !signal?.aborted; round++) {
    if (budget.exhausted()) {
      onBudgetExhausted()
      break
    }
    // Findings of other tiers stay in the result but start no fix in this loop.
    const routed = routeFindings(
      detection.findings.filter(({ tier }) => tier === 'project'),
      resolutions,
    )
    // If no file changed, another detection would look at the same texts, so the loop stops early.
    if (routed.size === 0 || !(await fixRoutedFiles(resolutions, routed, scope, fixContext))) break
    detection = await runPostMergeChecks(resolutions, context, checkOptions)
  }
  return detection
}

export async function runSetValidationRounds(
  resolutions: FileResolution[],
  scope: DetectionScope | undefined,
  fixContext: FixContext,
  { maxRounds }: RoundLimits,
): Promise<{ set: SetValidation; changed: boolean }> {
  const { budget, onBudgetExhausted, onProgress, signal } = fixContext
  // Runs once whatever the limit is, as the caller needs a result to join. Rounds follow only
  // while the status is "ran".
  let set = await validateResolvedSet(resolutions, scope, fixContext)
  let changed = false
  for (let round = 1; round <= maxRounds && set.status === 'ran' && !signal?.aborted; round++) {
    if (budget.exhausted()) {
      onBudgetExhausted()
      break
    }
    const routed = routeFindings(set.findings, resolutions)
    if (routed.size === 0) break
    const routedFiles = [...routed.keys()]
    onProgress({ type: 'fix:set-validation-round', round, findingCount: set.findings.length, routedFiles })
    if (!(await fixRoutedFiles(resolutions, routed, scope, fixContext))) break
    // Tells runFixPass that its earlier detection no longer fits the texts.
    changed = true
    set = await validateResolvedSet(resolutions, scope, fixContext)
  }
  return { set, changed }
}

/** To the file that shows the problem; where nobody decided that one, to the file that lost the definition. */
function routeFindings(findings: readonly Finding[], resolutions: readonly FileResolution[]): Map<string, Finding[]> {
  const fixable = new Set(resolutions.filter(carriesText).map(({ filePath }) => filePath))
  const routed = new Map<string, Finding[]>()
  for (const finding of findings) {
    // Take a finding in a.ts about a name that b.ts used to define. It goes to a.ts if that has a
    // resolution with text, otherwise to b.ts. If neither has one, the finding is not routed,
    // though it stays in the caller's list.
    const file = [finding.location.file, finding.definitionFile].find((path) => path && fixable.has(path))
    if (file) routed.getOrInsertComputed(file, () => []).push(finding)
  }
  return routed
}

/** Answers whether any file changed. */
async function fixRoutedFiles(
  resolutions: FileResolution[],
  routed: ReadonlyMap<string, Finding[]>,
  scope: DetectionScope | undefined,
  context: FixContext,
): Promise<boolean> {
  const { budget, onBudgetExhausted, onProgress, signal } = context
  let hasChanged = false
  for (const [filePath, findings] of routed) {
    // Asked again for every file, since a fix spends from the budget. Fixes made before it ran out
    // are kept.
    if (budget.exhausted()) {
      onBudgetExhausted()
      break
    }
    const index = resolutions.findIndex((candidate) => candidate.filePath === filePath)
    const resolution = resolutions[index]
    if (!resolution) continue
    try {
      // Built anew for each file, so that a later fix sees the earlier ones. Decided texts
      // overwrite those of the scope, which was built before any fix.
      const texts = new Map(scope?.result)
      for (const decided of resolutions.filter(carriesText)) texts.set(decided.filePath, decided.content)
      const fixed = await refineFileForFindings(resolution, findings, sidesOf(scope, filePath), texts, context)
      // A discarded fix comes back as the same resolution, so equal content means that nothing
      // changed.
      hasChanged ||= fixed.content !== resolution.content
      resolutions[index] = fixed
    } catch (err) {
      // Other errors cost this file its fix and nothing more: its entry stays as it was and the
      // loop goes on.
      if (isCancellation(err) || signal?.aborted) throw err
      onProgress({ type: 'fix:failed', filePath, reason: errorMessage(err) })
    }
  }
  return hasChanged
}
