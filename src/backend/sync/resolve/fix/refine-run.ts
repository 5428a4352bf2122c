/*
 * Has a model repair one merged file by line edits and keeps the edits that fit. runRefine puts
 * the findings, guidance and numbered file text into one question. It then loops: readEdits turns
 * the answer into typed edits, applyAnchoredEdits puts the sound ones into the working text, and
 * the next question names those that were left out beside the file as it now stands. Line ends are
 * brought to LF before the first question and back to CRLF at the end, so anchors and line numbers
 * all refer to the LF text.
 */
import { recordsOf, type JsonRecord } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { AnchoredEdit, FileGuidance, FileResolution, Finding } from '../conflicts/conflict.ts'
import { applyAnchoredEdits, type EditResult } from '../model/anchored-edits.ts'
import { startConversation } from '../model/conversation.ts'
import { createCodeTags, dataGuard, element, fileGuidanceBlock } from '../model/data-tags.ts'
import { createGitLookUps } from '../model/look-ups.ts'
import { readJsonAnswer } from '../model/read-json-answer.ts'
import { rejectedAnswer } from '../model/text-prompts.ts'
import type { FixContext } from './fix-context.ts'

const defaultMaxSteps = 8
const maxAnswers = 4
/** A longer file is shown around its problems only. */
const maxShownLines = 1500
/**
 * Counts on both sides of a problem, and for the head of a long file too.
 */
const linesAround = 100

const refineSystem = `You repair one file that a merge left with problems. Change as little as the repair needs, and keep the work of both sides.

Answer with one JSON object and nothing else:
\`\`\`json
{"edits": [{"kind": "replace", "startLine": 12, "endLine": 13, "anchor": "the exact lines 12 and 13", "content": "the new lines"}]}
\`\`\`

Rules:
- "kind" is "insert", "replace" or "delete". An insertion follows its line "startLine"; it has no "endLine".
- "anchor" is the exact current text of the lines, without their numbers. An edit whose anchor doesn't match is left out.
- All line numbers are those of the file as it is shown, whatever the other edits do. No two edits share a line.
- When nothing should change, answer {"edits": []}.`

export interface RelatedDefinitions {
  file: string
  symbols: string[]
}

interface RefineRequest {
  resolution: FileResolution
  findings: readonly Finding[]
  guidance: readonly FileGuidance[]
  relatedDefinitions: readonly RelatedDefinitions[] | undefined
}

/** One conversation in which the model mends a file. Without edits it changed nothing. */
export async function runRefine(
  { resolution, findings, guidance, relatedDefinitions }: RefineRequest,
  { model, git, refs, config, onProgress, budget, signal }: FixContext,
): Promise<{ content: string; edits: AnchoredEdit[] }> {
  // Holds the content exactly as it came, so a run without applied edits gives back the same text,
  // line ends included.
  const unchanged = { content: resolution.content, edits: [] }
  const plain = resolution.content.replaceAll('\r\n', '\n')
  // True only if turning each LF back into CRLF gives the original again. "a\r\nb\r\n" passes;
  // "a\r\nb\n" doesn't, and as it also differs from its LF form, the run ends below before the
  // model is asked. A text without line breaks counts as LF.
  const isCrLf = plain.replaceAll('\n', '\r\n') === resolution.content && plain.includes('\n')
  // With mixed line ends, an edit could not say which it means.
  if (!isCrLf && plain !== resolution.content) return unchanged

  // All rounds share this conversation, so its step limit covers the first question and the
  // follow-ups together.
  const conversation = startConversation({
    model,
    system: refineSystem,
    lookUps: createGitLookUps(git, refs),
    maxSteps: config.refineMaxSteps ?? defaultMaxSteps,
    config,
    onProgress,
    onCall: () => budget.spend(),
    signal,
  })
  let content = plain
  const edits: AnchoredEdit[] = []
  let question = [
    dataGuard('source code from a git repository, and what checks say of it'),
    '',
    element('resolution', resolution.description),
    ...fileGuidanceBlock(guidance),
    ...(relatedDefinitions ?? []).map(({ file, symbols }) => element('definitions', symbols.join('\n'), { file })),
    element('problems', findings.map(describeFinding).join('\n')),
    numberedFile(resolution.filePath, content, findings),
    '',
    `Repair ${JSON.stringify(resolution.filePath)}.`,
  ].join('\n')
  // An answer that can't be read uses up one of these rounds, just as one with skipped edits does.
  for (let answers = 0; answers < maxAnswers; answers++) {
    const text = await conversation.ask(question)
    let asked: AnchoredEdit[]
    try {
      asked = readEdits(readJsonAnswer(text))
    } catch (err) {
      // Nothing of a refused answer has been applied, so the line numbers that the model saw last
      // still hold.
      question = rejectedAnswer([errorMessage(err)])
      continue
    }
    const applied = applyAnchoredEdits(content, asked)
    // The next round's edits are checked against this text, which is why the follow-up question
    // shows the file again with new numbers.
    content = applied.content
    // Within a round the edits come bottom up, and their line numbers are those of the text before
    // that round, not of the final file.
    edits.push(...applied.edits)
    const skipped = applied.results.filter((result) => result.status === 'skipped')
    // An empty list of edits skips nothing, so it ends the loop as well. Edits already applied are
    // kept when the budget runs out.
    if (skipped.length === 0 || budget.exhausted()) break
    question = [
      'Some edits were left out; the others were applied:',
      ...skipped.map(describeSkipped),
      '',
      numberedFile(resolution.filePath, content, findings),
      '',
      'Answer with the edits that are still needed, made for the file as it is now.',
    ].join('\n')
  }
  return edits.length === 0 ? unchanged : { content: isCrLf ? content.replaceAll('\n', '\r\n') : content, edits }
}

const describeFinding = ({ location: { file, line }, category, message, definitionFile }: Finding): string =>
  `${file}:${line} (${category}): ${message}${definitionFile ? ` It was defined in ${definitionFile}.` : ''}`

/**
 * JSON.stringify drops fields that are undefined, which leaves the reason and, for an anchor that
 * didn't match, the expected and the actual text.
 */
const describeSkipped = (result: EditResult): string =>
  `- Edit ${result.opIndex}: ${JSON.stringify({ ...result, opIndex: undefined, status: undefined })}`

function numberedFile(file: string, content: string, findings: readonly Finding[]): string {
  const lines = content.split('\n')
  const problems = findings.filter(({ location }) => location.file === file).map(({ location }) => location.line)
  const isShown = (line: number) =>
    lines.length <= maxShownLines ||
    line <= linesAround ||
    problems.some((problem) => Math.abs(problem - line) <= linesAround)
  // Lines keep their number in the whole file even when others are left out, since the edits are
  // applied by that number.
  const shown = lines.flatMap((text, index) => (isShown(index + 1) ? `${index + 1}| ${text}` : []))
  // The "lines" attribute is the length of the whole file, so the model can tell that it sees only
  // a part.
  return createCodeTags()('file', shown.join('\n'), { path: file, lines: `${lines.length}` })
}

/**
 * Throws at the first edit of the wrong shape, which refuses the whole answer. Whether the lines
 * exist isn't checked here: a startLine of 0 passes and is later skipped as out of bounds.
 */
function readEdits({ edits }: JsonRecord): AnchoredEdit[] {
  if (!Array.isArray(edits)) throw new Error('Field "edits" must be a list.')
  return recordsOf(edits).map((edit, index) => {
    const refuse = (problem: string) => new Error(`Edit ${index}: ${problem}.`)
    // The default lets an insertion, which has no end line, pass the number check below, and lets
    // a replacement or deletion of a single line omit it.
    const { kind, startLine, endLine = startLine, anchor, content } = edit
    if (!Number.isInteger(startLine) || !Number.isInteger(endLine))
      throw refuse('"startLine" and "endLine" must be line numbers')
    if (typeof anchor !== 'string') throw refuse('"anchor" must be the current text')
    const place = { startLine: startLine as number, anchor }
    // Returns before the content is checked, since a deletion needs none.
    if (kind === 'delete') return { kind, ...place, endLine: endLine as number }
    if (typeof content !== 'string') throw refuse('"content" must be a text')
    if (kind === 'insert') return { kind, ...place, content }
    if (kind === 'replace') return { kind, ...place, endLine: endLine as number, content }
    throw refuse('"kind" must be "insert", "replace" or "delete"')
  })
}
