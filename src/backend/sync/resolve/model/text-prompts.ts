/*
 * Writes what the model reads when it decides the text conflicts of one file: the fixed rules, the
 * first question and the reply to an answer that was turned down. The rules set the JSON fields
 * and strategy names that the reader of answers accepts, so both have to change together. The
 * first question carries the conflicts with their numbers, and the model repeats these numbers as
 * "markerIndex". A rejection holds only the problems, and refers to the JSON object described
 * earlier, so it has to be sent in the same conversation.
 */
import { sideLabels, type ConflictContext, type FileConflict, type FileGuidance } from '../conflicts/conflict.ts'
import { createCodeTags, dataGuard, fileGuidanceBlock, intentElements } from './data-tags.ts'

/** A file of this size is shown whole, so that a model without tools sees it too. */
const maxShownFile = 20_000

export const textConflictSystem = `You are a git conflict resolver. You decide the conflicts of one file so that the work of both sides survives.

Understand what each side changed against the base and why. Look things up with the tools when the blocks alone don't tell: other parts of the file, a renamed function's callers, the commits behind a line.

Then answer with one JSON object and nothing else:
\`\`\`json
{"description": "Keeps the new parameter and the renamed function.", "confidence": 0.9, "resolutions": [{"markerIndex": 0, "strategy": "merged", "content": "the lines that replace the conflict", "confidence": 0.9, "reason": "Both sides changed the call."}]}
\`\`\`

Rules:
- "resolutions" has exactly one entry for each conflict.
- "strategy" is "ours" or "theirs" to keep that side's lines as they are, or "merged" with "content".
- "content" replaces the whole conflict, its markers included. It repeats none of the lines around the conflict, keeps their indentation, and has no conflict markers.
- To keep one side at every conflict, leave out "resolutions" and give "fileStrategy": "ours" or "theirs".
- "confidence" is a number from 0 to 1. Below 0.7, a person will look closely.
- "description" and "reason" are one or two sentences for the person who reviews the result.`

/** All that is known of a file's conflicts. */
export function describeTextConflict(
  { filePath, markers, rawContent }: FileConflict,
  context: ConflictContext,
  guidance: readonly FileGuidance[],
): string {
  const code = createCodeTags()
  // Which work counts as "ours" depends on the operation, so the labels are looked up for it and
  // spelled out in the prompt.
  const { ours, theirs } = sideLabels(context.operation)
  const blocks = markers.map((marker, index) =>
    code(
      'conflict',
      [
        ...(marker.contextBefore ? [code('lines-before', marker.contextBefore)] : []),
        code('ours', marker.ours),
        ...(marker.base === null ? [] : [code('base', marker.base)]),
        code('theirs', marker.theirs),
        ...(marker.contextAfter ? [code('lines-after', marker.contextAfter)] : []),
      ].join('\n'),
      { markerIndex: `${index}`, line: `${marker.startLine + 1}` },
    ),
  )
  // The size limit compares string length, so a file of exactly 20,000 characters is still shown
  // whole, and a longer one is left to the blocks and the tools. In the blocks, a base of null
  // gets no tag, while an empty base gets an empty one: the model can tell "no base known" from
  // "nothing stood here". Lines count from 0 in a marker and from 1 in the prompt, so startLine 41
  // is shown as 42.
  return [
    dataGuard('source code from a git repository'),
    '',
    `"ours" is the ${ours}, "theirs" is the ${theirs}.`,
    ...intentElements(context),
    ...fileGuidanceBlock(guidance),
    ...(rawContent.length <= maxShownFile ? [code('conflicted-file', rawContent, { path: filePath })] : []),
    ...blocks,
    '',
    `Resolve the ${markers.length === 1 ? 'conflict' : `${markers.length} conflicts`} of ${JSON.stringify(filePath)}.`,
  ].join('\n')
}

export const rejectedAnswer = (messages: readonly string[]): string =>
  [
    'The previous response was rejected:',
    ...messages.map((message) => `- ${message}`),
    '',
    'Answer again with the whole JSON object described above and nothing else.',
  ].join('\n')
