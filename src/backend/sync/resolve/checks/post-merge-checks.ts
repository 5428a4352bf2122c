/*
 * Checks what a merge left behind in three passes. One compares the parsed merged files with both
 * sides, one holds a single resolved file against its own two sides, and one hands the resolved
 * files to the validator as a set. The first leaves the validator's status at its skipped value
 * until joinSetValidation puts the set's outcome in. In the first and the last a failure becomes
 * an errored status, unless the work was cancelled: then it is rethrown.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { errorMessage } from '#common/text/error-message.ts'
import {
  otherSide,
  type ConflictContext,
  type ConflictGitPort,
  type FileResolution,
  type Finding,
  type ReportProgress,
  type Side,
} from '../conflicts/conflict.ts'
import { emptyAnalysis, type AnalyzedFiles, type SourceParser } from '../source/source-analysis.ts'
import type { CheckStatus, DetectionResult } from './detection-result.ts'
import { buildDetectionScope, carriesText, type DetectionScope, type ScopeOptions } from './detection-scope.ts'
import { toFinding, type Diagnostic, type ProjectValidator, type ValidatedScope } from './project-validator.ts'
import { findDuplicatedBlocks } from './side-changes.ts'
import { findBrokenReferences, findDefinitionAndSyntaxIssues } from './source-findings.ts'
import { subtractBaseline } from './subtract-baseline.ts'

export interface CheckPorts {
  parser: SourceParser | undefined
  validator: ProjectValidator | undefined
  onProgress: ReportProgress
  signal: AbortSignal | undefined
}

const leastDroppedLines = 20

/** Holds the merged files against those of both sides. */
export async function runPostMergeChecks(
  resolutions: readonly FileResolution[],
  context: ConflictContext,
  { parser, ...options }: ScopeOptions & Pick<CheckPorts, 'parser'>,
): Promise<DetectionResult> {
  const answer = (
    referenceIntegrity: CheckStatus,
    structural: CheckStatus,
    more: Partial<DetectionResult> = {},
  ): DetectionResult => ({
    findings: [],
    checks: { referenceIntegrity, structural, validator: 'skipped-no-validator' },
    ...more,
  })
  if (!parser) return answer('skipped-no-parser', 'skipped-no-parser')
  const { git, signal } = options
  try {
    const scope = await buildDetectionScope(resolutions, context, options)
    if (!scope) {
      // With no revisions there is nothing to compare with: empty baselines keep all syntax errors
      // as errors and report no duplicate definitions, and references aren't checked.
      const files = await readResolvedFiles(resolutions, git, signal)
      const result = await parser.analyze(files, signal)
      const { findings } = findDefinitionAndSyntaxIssues(result, [])
      return answer('skipped-no-refs', structuralStatus(result, files.keys()), { findings })
    }
    // A path with text on a side but none in the result is handed over as empty text. Real result
    // texts come later in that map and win over the empty ones.
    const [ours, theirs, result] = [
      await parser.analyze(scope.ours, signal),
      await parser.analyze(scope.theirs, signal),
      await parser.analyze(withDeletedFiles(scope), signal),
    ]
    const resolved = resolutions.map(({ filePath }) => filePath)
    const { inScope, readable, truncated, incomingDiscovered } = scope
    // Only resolved files count here: a neighbor that can't be parsed doesn't make the answer
    // partial. Reasons other than the language make references partial, but not the structural
    // status.
    const isPartial = resolved.some((path) => result.get(path)?.unsupported)
    return answer(isPartial ? 'partial-unsupported-language' : 'ran', structuralStatus(result, resolved), {
      findings: [
        ...findBrokenReferences(ours, theirs, result).findings,
        ...findDefinitionAndSyntaxIssues(result, [ours, theirs]).findings,
        ...findDroppedSides(resolutions, scope),
      ],
      scope: { inScope, readable, truncated, incomingDiscovered },
    })
  } catch (err) {
    if (isCancellation(err) || signal?.aborted) throw err
    return answer('errored', 'errored')
  }
}

/** What is gone offers nothing any more; a file that is only unknown may offer anything. */
const withDeletedFiles = ({ ours, theirs, result }: DetectionScope): Map<string, string> =>
  new Map([...[...ours.keys(), ...theirs.keys()].map((path) => [path, ''] as const), ...result])

const structuralStatus = (result: AnalyzedFiles, resolved: Iterable<string>): CheckStatus =>
  Iterator.from(resolved).some((path) => result.get(path)?.unsupported === 'language')
    ? 'partial-unsupported-language'
    : 'ran'

async function readResolvedFiles(
  resolutions: readonly FileResolution[],
  git: ConflictGitPort,
  signal: AbortSignal | undefined,
): Promise<Map<string, string>> {
  const files = new Map<string, string>()
  for (const resolution of resolutions) {
    const { filePath, content } = resolution
    // A file that can't be read is left out rather than taken as empty, and doesn't end the pass.
    const text = carriesText(resolution) ? content : await git.readFile(filePath, signal).catch(() => undefined)
    if (text !== undefined) files.set(filePath, text)
  }
  return files
}

/** Fallbacks that threw much of a side away. */
export function findDroppedSides(resolutions: readonly FileResolution[], scope: DetectionScope): Finding[] {
  // Looks only at a resolution that fell back to one whole side. A line counts as dropped if its
  // trimmed text stands nowhere in the kept content, so moved or reindented lines aren't counted,
  // while a repeated lost line counts each time. 19 such lines stay silent, 20 are told. A path
  // outside the scope has no text for the lost side and stays silent too.
  return resolutions.flatMap(({ filePath, strategy, fallback, content }): Finding[] => {
    if (!fallback || (strategy !== 'take-ours' && strategy !== 'take-theirs')) return []
    const side = otherSide(strategy === 'take-ours' ? 'ours' : 'theirs')
    const kept = new Set(content.split('\n').map((line) => line.trim()))
    const dropped = (scope[side].get(filePath) ?? '').split('\n').filter((line) => !kept.has(line.trim())).length
    if (dropped < leastDroppedLines) return []
    return [
      {
        category: 'dropped-side',
        severity: 'error',
        tier: 'file',
        location: { file: filePath, line: 1 },
        message: `Resolution took "${strategy}" wholesale, discarding ~${dropped} line(s) of the ${side} side.`,
      },
    ]
  })
}

export interface FileChecks {
  parser: Finding[]
  validator: Finding[]
  preExisting: Finding[]
  text: Finding[]
}

export const findingsOf = ({ parser, validator, text }: FileChecks): Finding[] => [...parser, ...validator, ...text]

/** One file by itself, against its two sides. */
export async function checkResolvedFile(
  filePath: string,
  sides: Partial<Record<Side, string | undefined>>,
  content: string,
  { parser, validator, onProgress, signal }: CheckPorts,
): Promise<FileChecks> {
  const checks: FileChecks = { parser: [], validator: [], preExisting: [], text: [] }
  const only = (text: string) => new Map([[filePath, text]])
  if (parser) {
    // A side without the file gets an empty analysis, so that findBrokenReferences has an entry
    // for the path.
    const analyze = async (text: string | undefined): Promise<AnalyzedFiles> =>
      text === undefined ? new Map([[filePath, emptyAnalysis()]]) : parser.analyze(only(text), signal)
    const [ours, theirs, result] = [await analyze(sides.ours), await analyze(sides.theirs), await analyze(content)]
    // An absent side must not count as a baseline, as its empty analysis would look like a version
    // without repeats. With both absent the list is empty, and repeated names in a new file aren't
    // reported.
    const baselines = [ours, theirs].filter((_, index) => [sides.ours, sides.theirs][index] !== undefined)
    const references = findBrokenReferences(ours, theirs, result)
    const issues = findDefinitionAndSyntaxIssues(result, baselines)
    // With one file parsed alone, a name from another file can't be expected to resolve, so
    // project findings are dropped.
    const ofFile = (findings: readonly Finding[]) => findings.filter(({ tier }) => tier === 'file')
    checks.parser = [...ofFile(references.findings), ...issues.findings]
    checks.preExisting = [...ofFile(references.preExisting), ...issues.preExisting]
  }
  if (validator) {
    // A validator that declines gives no findings and a progress event. A rejection isn't caught
    // here and ends the whole check.
    const validate = async (role: ValidatedScope['role'], text: string | undefined): Promise<Finding[]> => {
      if (text === undefined) return []
      const answer = await validator.validate(only(text), signal, { scope: 'file', role })
      if (Array.isArray(answer)) return answer.map(toFinding)
      onProgress({ type: 'validation:not-run', filePath, scope: 'file', reason: answer.reason })
      return []
    }
    const baselines = [await validate('ours', sides.ours), await validate('theirs', sides.theirs)]
    // The line isn't in the key, as merging moves lines. Counts matter instead: with one such
    // problem in ours, two in theirs and three in the result, two are pre-existing and the last by
    // line is kept.
    const { kept, preExisting } = subtractBaseline(
      await validate('result', content),
      baselines,
      ({ category, message }) => `${category}\0${message}`,
    )
    checks.validator = kept
    // Added to what the parser put there; assigning would lose it.
    checks.preExisting.push(...preExisting)
  }
  checks.text = findTextIssues(filePath, content, sides)
  return checks
}

/** What a text tells without knowing its language. */
export const findTextIssues = (
  file: string,
  content: string,
  sides: Partial<Record<Side, string | undefined>>,
): Finding[] =>
  findDuplicatedBlocks(content, sides).map(({ startLine, endLine, symbol, firstStartLine, firstEndLine }) => ({
    category: 'duplicate-definition',
    severity: 'warning',
    tier: 'file',
    location: { file, line: startLine, symbol },
    message: `Lines ${startLine}–${endLine} repeat lines ${firstStartLine}–${firstEndLine}.`,
  }))

export interface SetValidation {
  findings: Finding[]
  status: CheckStatus
  reason?: string
}

/** The merged files as one set. */
export async function validateResolvedSet(
  resolutions: readonly FileResolution[],
  scope: DetectionScope | undefined,
  { validator, onProgress, signal }: Omit<CheckPorts, 'parser'>,
): Promise<SetValidation> {
  if (!validator) return { findings: [], status: 'skipped-no-validator' }
  const files = new Map<string, string>()
  const deleted: string[] = []
  for (const resolution of resolutions) {
    const { filePath, strategy, content, retiredPaths = [] } = resolution
    // Deleted files go to the validator as paths, with no entry among the texts.
    if (strategy === 'deleted') {
      deleted.push(filePath, ...retiredPaths)
      continue
    }
    // Resolutions that carry no text take it from the scope. A file with no text in either place
    // isn't passed on.
    const text = carriesText(resolution) ? content : scope?.result.get(filePath)
    if (text !== undefined) files.set(filePath, text)
  }
  // An empty set counts as ran, without a call to the validator.
  if (files.size === 0 && deleted.length === 0) return { findings: [], status: 'ran' }
  let answer: Diagnostic[] | { reason: string }
  try {
    answer = await validator.validate(files, signal, { scope: 'set', role: 'result', deleted })
  } catch (err) {
    if (isCancellation(err) || signal?.aborted) throw err
    const reason = errorMessage(err)
    onProgress({ type: 'validation:failed', scope: 'set', reason })
    return { findings: [], status: 'errored', reason }
  }
  if (Array.isArray(answer)) return { findings: answer.map(toFinding), status: 'ran' }
  onProgress({ type: 'validation:not-run', scope: 'set', reason: answer.reason })
  return { findings: [], status: 'not-run', reason: answer.reason }
}

/**
 * Returns a new object and leaves the detection as it was. Findings are only joined, so repeats
 * remain until mergeFindings is applied.
 */
export const joinSetValidation = (
  detection: DetectionResult,
  { findings, status }: SetValidation,
): DetectionResult => ({
  ...detection,
  findings: [...detection.findings, ...findings],
  checks: { ...detection.checks, validator: status },
})
