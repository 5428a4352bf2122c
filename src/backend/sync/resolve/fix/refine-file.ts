/*
 * Has the model rework one resolved file for its findings, and keeps the result only if the file's
 * own checks don't get worse. refineFileForFindings checks the text before and after the run with
 * the same sides, so that the two counts can be compared. Definitions from related files go along
 * with the findings when a parser is there. The same module lowers the confidence of a file whose
 * errors outlast the fixes. Resolutions are copied, not altered, and getting the same object back
 * means no change.
 */
import { findResidualMarkers } from '../checks/check-answer.ts'
import { checkResolvedFile, findingsOf, type FileChecks } from '../checks/post-merge-checks.ts'
import type { FileResolution, Finding, Side } from '../conflicts/conflict.ts'
import { escapeText, selectFileGuidance } from '../model/data-tags.ts'
import type { SourceParser } from '../source/source-analysis.ts'
import type { FixContext } from './fix-context.ts'
import { runRefine, type RelatedDefinitions } from './refine-run.ts'

/** A person looks at what was changed after the decision, and closely at what is still wrong. */
const confidenceCaps = { refineApplied: 0.75, errorsRemain: 0.4 }
/**
 * Per file, which bounds how much of the prompt one long file can take.
 */
const maxSymbols = 50
const maxListedErrors = 3

/** Answers the same resolution when the fix is not worth keeping. */
export async function refineFileForFindings(
  resolution: FileResolution,
  findings: readonly Finding[],
  sides: Partial<Record<Side, string | undefined>>,
  resultTexts: ReadonlyMap<string, string>,
  context: FixContext,
): Promise<FileResolution> {
  const { filePath, content: earlier, confidence, edits: earlierEdits = [], retiredPaths = [] } = resolution
  const { parser, onProgress, signal, fileGuidance } = context
  const before = await checkResolvedFile(filePath, sides, earlier, context)
  const relatedDefinitions = parser && (await relatedDefinitionsFor(findings, resultTexts, parser, signal))
  const guidance = selectFileGuidance(fileGuidance, [filePath, ...retiredPaths])
  const { content, edits } = await runRefine({ resolution, findings, guidance, relatedDefinitions }, context)
  if (edits.length === 0) return resolution

  // Reports why the fix is dropped and answers the earlier resolution, so that the caller can
  // return it directly.
  const discard = (reason: string, counts = {}) => {
    onProgress({ type: 'refine:discarded', filePath, reason, ...counts })
    return resolution
  }
  // Looked at before the second check, as text with markers is dropped whatever that check would
  // find.
  if (!findResidualMarkers(content).valid) return discard('Cross-file fix introduced conflict markers.')
  const after = await checkResolvedFile(filePath, sides, content, context)
  const counts = { before: findingsOf(before).length, after: findingsOf(after).length }
  if (isWorse(before, after)) return discard('Cross-file fix left the file with more findings than before.', counts)
  // The cap can only lower: 0.9 becomes 0.75, while 0.6 stays. Edits are appended to the earlier
  // ones, so the list covers repeated fixes in order.
  return {
    ...resolution,
    content,
    strategy: 'ai',
    edits: [...earlierEdits, ...edits],
    confidence: Math.min(confidence, confidenceCaps.refineApplied),
    description: withOutcome(resolution.description, counts),
  }
}

const countErrors = (checks: FileChecks) => findingsOf(checks).filter(({ severity }) => severity === 'error').length

/**
 * Equal counts pass, so a fix that leaves the number of findings as it was is kept. Fewer findings
 * are not enough if errors grew: three warnings turned into one error and one warning is worse.
 */
const isWorse = (before: FileChecks, after: FileChecks): boolean =>
  findingsOf(after).length > findingsOf(before).length || countErrors(after) > countErrors(before)

function withOutcome(description: string, { before, after }: { before: number; after: number }): string {
  const sentence = 'Changed once more after the merged files were checked.'
  // A file may be fixed in several rounds, and the sentence should stand there once. The number of
  // problems left is added only on progress: 3 before and 1 after names 1, while 2 and 2 names
  // none.
  if (description.includes(sentence)) return description
  return `${description} ${sentence}${after > 0 && after < before ? ` ${after} problem(s) are left.` : ''}`
}

/** What the files offer now that once defined the lost names. */
export async function relatedDefinitionsFor(
  findings: readonly Finding[],
  resultTexts: ReadonlyMap<string, string>,
  parser: SourceParser,
  signal: AbortSignal | undefined,
): Promise<RelatedDefinitions[] | undefined> {
  // Keyed by file, so several findings that point to one file have it analyzed once. Files without
  // a known text are passed over.
  const files = new Map<string, string>()
  for (const { definitionFile = '' } of findings) {
    const text = resultTexts.get(definitionFile)
    if (text !== undefined) files.set(definitionFile, text)
  }
  if (files.size === 0) return undefined
  // Names come from the repository's sources and are escaped before they become part of a prompt.
  // Files without definitions are dropped, and if none is left the answer is undefined, not an
  // empty list.
  const related = Array.from(await parser.analyze(files, signal), ([file, { definitions }]) => ({
    file: escapeText(file),
    symbols: definitions.slice(0, maxSymbols).map(({ name, kind, line }) => {
      const place = kind ? `${escapeText(kind)}, line ${line}` : `line ${line}`
      return `${escapeText(name)} (${place})`
    }),
  })).filter(({ symbols }) => symbols.length > 0)
  return related.length > 0 ? related : undefined
}

export function capConfidenceForErrors(resolution: FileResolution, findings: readonly Finding[]): FileResolution {
  // Sorted by line, so the few that are listed are the first in the file. With five errors, three
  // are named, followed by ", and 2 more". Warnings alone leave the resolution as it is.
  const errors = findings
    .filter(({ severity }) => severity === 'error')
    .toSorted((a, b) => a.location.line - b.location.line)
  if (errors.length === 0) return resolution
  const { confidence, description } = resolution
  const listed = errors
    .slice(0, maxListedErrors)
    .map(({ category, location }) => `${category} at line ${location.line}`)
  const more = errors.length > maxListedErrors ? `, and ${errors.length - maxListedErrors} more` : ''
  return {
    ...resolution,
    confidence: Math.min(confidence, confidenceCaps.errorsRemain),
    description: `Unresolved: ${errors.length} error(s) remain after the fix pass (${listed.join(', ')}${more}); fix them by hand before committing. ${description}`,
  }
}
