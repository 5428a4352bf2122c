/*
 * Asks the model about one file's conflicts until an answer holds, or five have failed. Each
 * answer is parsed, validated against the markers and built into a whole file, which is then
 * searched for leftover markers and for signs of a bad merge. What is found goes back as the next
 * question in the same conversation. Hard problems reject an answer every time, while a doubt is
 * put to the model once and then accepted. When the answers run out, a validation error is thrown
 * for the caller to handle.
 */
import { errorMessage } from '#common/text/error-message.ts'
import { recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { ToolModelSession } from '../ai/model-session.ts'
import { findUnbalancedChunks } from './checks/brackets.ts'
import {
  findResidualMarkers,
  stripRepeatedContext,
  validateChunkResolutions,
  type CheckResult,
} from './checks/check-answer.ts'
import { findDuplicatedBlocks, findMissingAdditions, missingAdditionFeedback } from './checks/side-changes.ts'
import { buildFileResolution } from './conflicts/build-resolution.ts'
import {
  ResolutionValidationError,
  type ChunkResolution,
  type ConflictContext,
  type ConflictGitPort,
  type ConflictMarker,
  type FileConflict,
  type FileResolution,
  type ReportProgress,
  type ResolverConfig,
  type Side,
} from './conflicts/conflict.ts'
import { readSideVersions, toThreeWayDiff, type SideVersions } from './conflicts/side-versions.ts'
import { startConversation } from './model/conversation.ts'
import { selectFileGuidance } from './model/data-tags.ts'
import { createGitLookUps } from './model/look-ups.ts'
import { readConfidence, readJsonAnswer } from './model/read-json-answer.ts'
import { describeTextConflict, rejectedAnswer, textConflictSystem } from './model/text-prompts.ts'

const maxLookUpSteps = 12
/**
 * Counts all answers, the first included, so at most four of them follow a rejection.
 */
const maxAnswers = 5

export interface TextResolverOptions {
  model: ToolModelSession
  git: ConflictGitPort
  config: ResolverConfig
  onProgress: ReportProgress
  signal: AbortSignal | undefined
}

/** One conversation with the model about the conflicts of one file. Answers that don't hold go back to it. */
export async function resolveTextConflict(
  conflict: FileConflict,
  context: ConflictContext,
  { model, git, config, onProgress, signal }: TextResolverOptions,
): Promise<FileResolution> {
  // Both sides are read once and serve every answer: their diffs show what was added, and their
  // texts show which blocks a side already had twice.
  const sides = await readSideVersions(git, conflict.filePath, signal)
  const conversation = startConversation({
    model,
    system: textConflictSystem,
    lookUps: createGitLookUps(git, context.refs),
    maxSteps: maxLookUpSteps,
    config,
    onProgress,
    signal,
  })
  const guidance = selectFileGuidance(context.fileGuidance, [conflict.filePath])
  /** The model may have meant what it was asked about, so a doubt is raised once. */
  const raised = new Set<string>()
  let question = describeTextConflict(conflict, context, guidance)
  let problems: string[] = []
  for (let answers = 0; answers < maxAnswers; answers++) {
    // Stands outside the try on purpose of control flow: a failed call or a cancellation leaves
    // the loop, and is not sent to the model as a problem with its answer.
    const text = await conversation.ask(question)
    try {
      const { chunks, fileStrategy, description, confidence } = readTextAnswer(readJsonAnswer(text), conflict.markers)
      // One side for the whole file brings no chunks, so there is nothing to validate per
      // conflict.
      problems = issuesOf(fileStrategy ? { valid: true } : validateChunkResolutions(chunks, conflict))
      if (problems.length === 0) {
        const { metrics } = conversation
        const facts = { fileStrategy, description, confidence, metrics, threeWayDiff: toThreeWayDiff(sides) }
        const resolution = buildFileResolution(conflict, chunks, facts)
        const isLast = answers === maxAnswers - 1
        // On the last answer doubts are not looked for, since nobody could reply to them and a
        // usable resolution would be lost.
        const doubts = isLast ? [] : findDoubts(resolution, conflict, sides).filter((doubt) => !raised.has(doubt))
        // Leftover markers are not checked against the raised doubts, so they reject the last
        // answer too.
        problems = [...issuesOf(findResidualMarkers(resolution.content)), ...doubts]
        if (problems.length === 0) return resolution
        // A doubt is remembered by its full text. If the next answer changes a line number or a
        // count in it, it is a new doubt and is raised again.
        for (const doubt of doubts) raised.add(doubt)
      }
    } catch (err) {
      // Errors of the readers below end up here, which is why their messages are worded as
      // instructions to the model.
      problems = [errorMessage(err)]
    }
    question = rejectedAnswer(problems)
  }
  throw new ResolutionValidationError(`The model gave no answer that holds. The last problem: ${problems[0]}`)
}

const issuesOf = (result: CheckResult): string[] => (result.valid ? [] : result.issues.map(({ message }) => message))

/**
 * An answer has either a fileStrategy with no chunks, or chunks without a fileStrategy.
 */
interface TextAnswer {
  chunks: ChunkResolution[]
  fileStrategy?: Side
  description?: string
  confidence: number
}

const isSide = (value: unknown): value is Side => value === 'ours' || value === 'theirs'

function readTextAnswer(answer: JsonRecord, markers: readonly ConflictMarker[]): TextAnswer {
  const { fileStrategy, resolutions } = answer
  // The overall confidence is required in both forms of answer. A missing or out-of-range one
  // throws before the strategies are looked at.
  const common = { confidence: readConfidence(answer.confidence), description: textOf(answer.description) }
  // A valid fileStrategy wins, and any resolutions beside it are ignored. Any other value in that
  // field is passed over, and the list is then required.
  if (isSide(fileStrategy)) return { ...common, chunks: [], fileStrategy }
  if (!Array.isArray(resolutions))
    throw new Error('Field "resolutions" must be a list with one entry for each conflict.')
  return { ...common, chunks: recordsOf(resolutions).map((entry) => readChunk(entry, markers)) }
}

function readChunk(entry: JsonRecord, markers: readonly ConflictMarker[]): ChunkResolution {
  const { markerIndex, strategy, content, confidence } = entry
  // An index such as -1, 1.5 or one past the end finds no marker, so the lookup is also the check
  // of the range.
  const marker = typeof markerIndex === 'number' ? markers[markerIndex] : undefined
  if (!marker) throw new Error(`Field "markerIndex" must be a number from 0 to ${markers.length - 1}.`)
  // The confidence of a single entry may be missing, but one that is given has to be valid.
  const common = {
    markerIndex: markerIndex as number,
    reason: textOf(entry.reason),
    ...(confidence !== undefined && { confidence: readConfidence(confidence) }),
  }
  // Content sent along with a side is dropped, because that side's own lines are used.
  if (isSide(strategy)) return { ...common, strategy }
  if (strategy !== 'merged') throw new Error('Field "strategy" must be "ours", "theirs" or "merged".')
  if (typeof content !== 'string') throw new Error(`Marker ${common.markerIndex}: "content" must be a text.`)
  return { ...common, strategy, content: fitLines(content, marker) }
}

/** In the line ends of the file, and without the newline that the text around the block brings. */
function fitLines(content: string, { ours, theirs, base }: ConflictMarker): string {
  // All the sections of the conflict together show how the block ends and which line ends it uses.
  // A missing base counts as empty.
  const sections = [ours, theirs, base ?? '']
  const plain = content.replaceAll('\r\n', '\n')
  // If a section ends in an empty line, the closing newline may be meant and stays. Otherwise one
  // is removed: with ours "a\nb", the content "a\nc\n" becomes "a\nc", and no blank line is added
  // to the file.
  const text = sections.some((section) => /\n\r?$/.test(section)) ? plain : plain.replace(/\n$/, '')
  const lines = sections.filter((section) => section !== '').flatMap((section) => section.split('\n'))
  // Mixed line ends don't count as CRLF: each line of every section that isn't empty has to end in
  // a carriage return.
  const isCrLf = lines.length > 0 && lines.every((line) => line.endsWith('\r'))
  // The pattern matches at the end of each line, the last one included, so "a\nb" becomes
  // "a\r\nb\r". The newline after the block is not part of the content, so the last line needs its
  // own carriage return. Empty content stays empty, or it would become a line.
  return isCrLf && text !== '' ? text.replace(/$/gm, '\r') : text
}

/** What a merge rarely means, and sometimes does. */
function findDoubts(resolution: FileResolution, conflict: FileConflict, { ours, theirs }: SideVersions): string[] {
  const { content, chunks } = resolution
  const missing = [
    ...findMissingAdditions(ours.diff ?? '', 'ours', content),
    ...findMissingAdditions(theirs.diff ?? '', 'theirs', content),
  ]
  // Only merged content is checked, since a side's own lines are not the model's writing. The
  // marker exists, because the chunks were read against the same markers.
  const repeated = chunks.flatMap(({ markerIndex, strategy, content: text = '' }) => {
    const lines = strategy === 'merged' && repeatedContext(text, conflict.markers[markerIndex]!)
    return lines
      ? [`Marker ${markerIndex}: "content" repeats lines that stand beside the conflict, which stay:\n${lines}`]
      : []
  })
  const brackets = findUnbalancedChunks(chunks, conflict).map(
    ({ markerIndex, pair, merged, ours: own, theirs: other }) =>
      `Marker ${markerIndex}: the ${pair} balance of "content" is ${merged}, but ${own} in "ours" and ${other} in "theirs". Is a bracket missing or doubled?`,
  )
  // The texts of both sides go along, so that the check can compare the result with what they
  // already contained.
  const doubled = findDuplicatedBlocks(content, { ours: ours.text, theirs: theirs.text }).map(
    ({ symbol, startLine, firstStartLine }) =>
      `The resolved file has the block at line ${firstStartLine} once more at line ${startLine}: ${symbol}`,
  )
  return missingAdditionFeedback(repeated, missing, [...brackets, ...doubled])
}

/** What the answer would write twice. Where a side has such a line itself, it belongs there. */
export function repeatedContext(content: string, marker: ConflictMarker): string {
  const { contextBefore, contextAfter, ours, theirs } = marker
  // The context before and the one after are tested apart, each with the other left empty, so that
  // the removed text is known to come from the front or from the end.
  const parts = [
    {
      before: contextBefore,
      after: '',
      // What is left after stripping the front is the tail of the text, so the removed part is as
      // long as the difference: "x\ny" with the rest "y" gives "x\n".
      repeated: (text: string, rest: string) => text.slice(0, text.length - rest.length),
    },
    { before: '', after: contextAfter, repeated: (text: string, rest: string) => text.slice(rest.length) },
  ]
  return parts
    .map(({ before, after, repeated }) => {
      const cut = (text: string) => repeated(text, stripRepeatedContext(text, before, after)).trim()
      const lines = cut(content)
      // Repeated lines count only if they have a letter or digit, so a lone "}" raises nothing.
      // They are also let through when ours or theirs repeats context at the same end.
      return /[\p{L}\p{N}]/u.test(lines) && cut(ours) === '' && cut(theirs) === '' ? lines : ''
    })
    .filter(Boolean)
    .join('\n')
}
