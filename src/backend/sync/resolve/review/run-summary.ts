/*
 * Turns the outcome of conflict resolution into a verdict, a list of files to look at and, when a
 * model is given, a few sentences of prose. digestResolutionRun works out the counts and the
 * verdict without the model, and summarizeResolutionRun adds prose to that digest.
 * summarizeSyncRun first digests the stops separately, merges their verdicts and review entries,
 * and then asks for prose once over the joined outputs. The verdict therefore does not depend on
 * the model, and a failed prose request costs just the prose unless the caller has cancelled.
 */
import type { SyncRunSummary } from '#common/git/branch-sync.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ModelUsage, ToolModelSession } from '#backend/sync/ai/model-session.ts'
import type { DetectionResult } from '../checks/detection-result.ts'
import type { FileResolution, ResolutionFailure } from '../conflicts/conflict.ts'
import { dataGuard, escapeText } from '../model/data-tags.ts'

export interface SkippedFile {
  filePath: string
  reason: string
}

/** What one stop came to. */
export interface ResolutionOutput {
  resolutions: readonly FileResolution[]
  errors: readonly ResolutionFailure[]
  skipped?: readonly SkippedFile[]
  detection?: DetectionResult
}

/** From the best to the worst. */
const verdicts = ['clean', 'unchecked', 'needs-review', 'incomplete'] as const
/**
 * The position in the list serves as a rank, since summarizeSyncRun takes the highest index over
 * the stops: needs-review (2) and incomplete (3) together give incomplete. A new verdict has to be
 * inserted by severity.
 */
type Verdict = (typeof verdicts)[number]

interface ReviewEntry {
  filePath: string
  reason: string
  confidence?: number
}

export interface RunDigest {
  files: number
  conflicts: number
  skipped: number
  errors: number
  findingCount: number
  verdict: Verdict
  needsReview: ReviewEntry[]
  /** The checks of the merged files covered everything. */
  detectionComplete: boolean
}

/**
 * The comparison is strict, so a confidence of exactly 0.7 needs no review.
 */
const defaultReviewThreshold = 0.7
/** The result is there by then; nobody should wait long for words about it. */
const proseLimitMs = 60_000

/**
 * Rounding can hide a near miss: 0.698 is below the default threshold, yet reads as 70%.
 */
const percent = (confidence: number) => `${Math.round(confidence * 100)}%`

export function digestResolutionRun(
  { resolutions, errors, skipped = [], detection }: ResolutionOutput,
  reviewThreshold = defaultReviewThreshold,
): RunDigest {
  // A resolution marked skipped decided nothing, so it adds neither to the files nor to the
  // conflicts.
  const decided = resolutions.filter(({ strategy }) => strategy !== 'skipped')
  const findings = detection?.findings ?? []
  // One file can appear several times, for example for low confidence and again for a finding.
  // Errors are not listed here; they show in the count and the verdict.
  const needsReview: ReviewEntry[] = [
    ...decided
      .filter(({ confidence }) => confidence < reviewThreshold)
      .map(({ filePath, confidence }) => ({ filePath, reason: `Only ${percent(confidence)} sure.`, confidence })),
    ...findings.map(({ location, message }) => ({ filePath: location.file, reason: message })),
    ...skipped.map(({ filePath, reason }) => ({ filePath, reason })),
  ]
  // Without a detection result the single status not-run fails the test below, so files that were
  // not checked can't come out as clean.
  const statuses = Object.values(detection?.checks ?? { none: 'not-run' })
  const detectionComplete = statuses.every((status) => status === 'ran') && !detection?.scope?.truncated
  const isClean = needsReview.length === 0 && detectionComplete
  return {
    files: decided.length,
    conflicts: decided.reduce((total, { chunks }) => total + Math.max(1, chunks.length), 0),
    skipped: skipped.length,
    errors: errors.length,
    findingCount: findings.length,
    verdict: errors.length > 0 ? 'incomplete' : isClean ? 'clean' : 'needs-review',
    needsReview,
    detectionComplete,
  }
}

interface SummaryOptions {
  model?: ToolModelSession
  reviewThreshold?: number
  temperature?: number
  signal?: AbortSignal
}

export async function summarizeResolutionRun(
  result: ResolutionOutput,
  { model, reviewThreshold, temperature = 0, signal }: SummaryOptions = {},
): Promise<{ digest: RunDigest; prose?: string; usage?: ModelUsage }> {
  const digest = digestResolutionRun(result, reviewThreshold)
  // Without a model the digest is the whole answer. With one, a failing call rejects, and the
  // caller has to deal with it.
  if (!model) return { digest }
  const { text, usage } = await model.generate({
    system: summarySystem,
    messages: [{ role: 'user', content: describeRun(result, digest) }],
    temperature,
    signal,
  })
  const prose = text.trim()
  return { digest, ...(prose && { prose }), ...(usage && { usage }) }
}

const summarySystem = `You summarize an automated git conflict-resolution pass for a human reviewer who is about to accept or reject it.

Write two to four sentences of plain prose: first what happened across the operation, then which files deserve a closer look and why (the lower-confidence ones, the skipped ones, any errors). Be concrete: name the files and the reason for doubt.

Use only the information that is given, and invent no specifics. No bullet points, headings or markdown.`

/**
 * Builds the user message. Text from files, models and errors goes through escapeText before it is
 * set between the section tags, and a new field of that kind needs the same. A chunk without a
 * confidence of its own shows that of its file, and one without a reason gets no line.
 */
function describeRun(
  { resolutions, errors, skipped = [] }: ResolutionOutput,
  { files, conflicts, skipped: skippedCount, errors: errorCount }: RunDigest,
): string {
  // An empty list gives no lines, which keeps empty tag pairs out of the message.
  const block = (tag: string, lines: readonly string[]) =>
    lines.length === 0 ? [] : ['', `<${tag}>`, ...lines, `</${tag}>`]
  return [
    dataGuard('the data of an automated resolution pass: file paths, model rationales and error text'),
    '',
    `Files resolved: ${files}. Conflicts: ${conflicts}. Skipped: ${skippedCount}. Errors: ${errorCount}.`,
    ...block(
      'resolutions',
      resolutions.flatMap(({ filePath, strategy, confidence, description, chunks }) => [
        `- ${escapeText(filePath)} [${strategy}, ${percent(confidence)}]: ${escapeText(description)}`,
        ...chunks.flatMap(({ markerIndex, strategy: choice, confidence: own = confidence, reason }) =>
          reason ? `    - marker ${markerIndex} (${choice}, ${percent(own)}): ${escapeText(reason)}` : [],
        ),
      ]),
    ),
    ...block(
      'skipped',
      skipped.map(({ filePath, reason }) => `- ${escapeText(filePath)}: ${escapeText(reason)}`),
    ),
    ...block(
      'errors',
      errors.map(({ filePath, error }) => `- ${escapeText(filePath)}: ${escapeText(error.message)}`),
    ),
  ].join('\n')
}

/** One summary over all stops of a run. */
export async function summarizeSyncRun(
  outputs: readonly ResolutionOutput[],
  model: ToolModelSession | undefined,
  signal: AbortSignal | undefined,
  log: ScopedLogger,
): Promise<SyncRunSummary> {
  // No model is passed, so this step yields digests and no prose.
  const digests = await Promise.all(outputs.map(async (output) => (await summarizeResolutionRun(output)).digest))
  // The 0 covers a run without stops, where Math.max over nothing would give -Infinity; such a run
  // is clean.
  const worst = Math.max(0, ...digests.map(({ verdict }) => verdicts.indexOf(verdict)))
  const entries = new Map<string, SyncRunSummary['needsReview'][number]>()
  for (const { filePath: file, reason, confidence } of digests.flatMap(({ needsReview }) => needsReview)) {
    // The same file with the same reason at two stops becomes one entry, at the place of its first
    // appearance and with the confidence seen last. NUL can't occur in a file path, so different
    // pairs don't share a key.
    const entry = entries.getOrInsert(`${file}\0${reason}`, { file, reason })
    if (confidence !== undefined) entry.confidence = confidence
  }
  // Separates a run whose sole shortfall is incomplete checks from one with something to look at.
  // A single low-confidence file makes an entry, and the verdict stays needs-review.
  const isUnchecked =
    verdicts[worst] === 'needs-review' &&
    entries.size === 0 &&
    digests.every(({ errors, findingCount }) => errors === 0 && findingCount === 0) &&
    digests.some(({ detectionComplete }) => !detectionComplete)
  // detection is left out because describeRun doesn't read it and the digest of this joined output
  // is not used.
  const whole = {
    resolutions: outputs.flatMap(({ resolutions }) => resolutions),
    errors: outputs.flatMap(({ errors }) => errors),
    skipped: outputs.flatMap(({ skipped = [] }) => skipped),
  }
  const limit = AbortSignal.timeout(proseLimitMs)
  const options = { model, signal: signal ? AbortSignal.any([signal, limit]) : limit }
  const prose = await summarizeResolutionRun(whole, options).then(
    (summary) => summary.prose,
    (err: unknown) => {
      // A cancelled run must end as cancelled. When just the time limit fired, the caller's signal
      // is not aborted, so the failure is logged and the verdict is still returned.
      if (signal?.aborted) throw err
      log.info(`run summary prose failed: ${errorMessage(err)}`)
      return undefined
    },
  )
  return {
    verdict: isUnchecked ? 'unchecked' : verdicts[worst]!,
    needsReview: [...entries.values()],
    ...(prose && { prose }),
  }
}
