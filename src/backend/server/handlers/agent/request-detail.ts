/*
 * Turns a pending request into the one shape in which a page shows it, whether it comes from the
 * session's log or from a hook. Both exported functions start from the same defaults and branch on
 * the kind of request; they share the helpers for titles, options, plans and tool calls. Values
 * from agents are read defensively, since their shape isn't assured. Long commands, plans and
 * diffs are clipped, and a flag beside each tells the page that something is missing.
 */
import { planTextOfToolCall } from '#common/agents/tool-input.ts'
import { toolDisplayTitle } from '#common/agents/tool-title.ts'
import { isRecord, listOf, recordOf, textOf } from '#common/json/read.ts'
import type { ToolCallUpdate } from '#common/session/acp.ts'
import { readOverwriteMark } from '#common/session/overwrite-mark.ts'
import type { PendingRequestDetail } from '#common/session/pending-request-detail.ts'
import { clipText } from '#common/text/clip-text.ts'
import { toolInputText } from '#backend/agents/sessions/tracking/pending-attention.ts'
import { type HookRequest, type PendingSessionRequest } from '#backend/tools/transcript-reader/pending-requests.ts'

const maxCommandLength = 8_000
/** The longest text of all diffs of a request together. */
const maxDiffLength = 40_000
const maxPlanLength = 40_000

/** Describes a request for permission from the session's log. */
export function describeLoggedRequest(request: PendingSessionRequest): PendingRequestDetail {
  // The defaults come first in each spread, so that the facts of a kind can override them. A
  // question, which sets no flags or options of its own, keeps false and the empty list.
  const common = { source: 'acp', requestId: request.requestId, ...nothingCut } as const
  switch (request.type) {
    case 'permission_request': {
      const toolCall = recordOf(request.toolCall) ?? {}
      // A description on the request itself goes before the one in the tool's input, which is the
      // fallback.
      const description = textOf(recordOf(request)?.description) ?? descriptionOf(toolCall.rawInput)
      return {
        ...common,
        kind: 'permission',
        title: toolDisplayTitle(toolCall.title, toolCall.kind),
        ...(description && { description }),
        ...toolCallFacts(toolCall),
        options: readOptions(request.options),
      }
    }
    case 'elicitation_request': {
      const { message } = request
      // The title is the first question's text, or else the trimmed message. The message is also
      // given as the description, unless it is blank.
      const questions = listOf(request.questions)
      return {
        ...common,
        kind: 'question',
        title: questionTitle(questions, message),
        ...(message.trim() && { description: message }),
        questions,
      }
    }
    case 'plan_review': {
      const { toolCall } = request
      return { ...common, kind: 'plan', title: toolCall.title, ...planFacts(planTextOfToolCall(toolCall)) }
    }
  }
}

/** Describes a request for permission that the hooks of an agent program in a terminal have reported. */
export function describeHookRequest(
  { kind, requestId = '', ...request }: HookRequest,
  planText: string | null,
): PendingRequestDetail {
  // Hooks may leave out fields, so the texts default to empty ones. What remains in `request`,
  // such as the tool call, is read further below for permissions.
  const { options, questions, summary = '', toolInput, toolName = '' } = request
  const common = { source: 'hook', requestId, ...nothingCut } as const
  if (kind === 'plan') {
    return { ...common, kind: 'plan', title: summary, options: readOptions(options), ...planFacts(planText) }
  }
  if (kind === 'question') {
    return { ...common, kind: 'question', title: questionTitle(listOf(questions), ''), questions: listOf(questions) }
  }
  const toolCall = recordOf(request.toolCall) ?? {}
  const description = descriptionOf(toolInput)
  // The hook's tool input is spread last, so it takes the place of a `rawInput` that the tool call
  // may carry. Command and description thus come from the same input.
  return {
    ...common,
    kind: 'permission',
    title: textOf(toolCall.title) ?? toolName,
    ...(description && { description }),
    ...toolCallFacts({ ...toolCall, rawInput: toolInput }),
    options: readOptions(options),
  }
}

const nothingCut = { commandTruncated: false, diffsTruncated: false, options: [] }

const descriptionOf = (toolInput: unknown) => textOf(recordOf(toolInput)?.description)?.trim()

const questionTitle = (questions: readonly unknown[], message: string) =>
  textOf(recordOf(questions[0])?.question) ?? message.trim()

/**
 * Entries that aren't records are dropped, and of the others just these three fields go on to the
 * page. The cast doesn't check their values.
 */
const readOptions = (options: unknown): PendingRequestDetail['options'] =>
  listOf(options)
    .filter(isRecord)
    .map(({ optionId, name, kind }) => ({ optionId, name, kind }) as PendingRequestDetail['options'][number])

function planFacts(text: string | null): Pick<PendingRequestDetail, 'plan' | 'planTruncated'> {
  // Null means that there is no plan text, and then both fields are left out. An empty text is
  // still a plan, with `planTruncated` false.
  if (text === null) return {}
  return { plan: clipText(text, maxPlanLength), planTruncated: text.length > maxPlanLength }
}

type ToolCallFacts = Pick<
  PendingRequestDetail,
  'command' | 'commandTruncated' | 'diffs' | 'diffsTruncated' | 'locations' | 'toolKind'
>

function toolCallFacts({ kind, content, locations, rawInput }: Partial<ToolCallUpdate>): ToolCallFacts {
  // Trimming comes before clipping, because the flag compares the two lengths: surrounding blanks
  // neither use up the limit nor look like a cut. An input of 8,001 characters after trimming sets
  // the flag.
  const input = toolInputText(rawInput).trim()
  const command = clipText(input, maxCommandLength)
  const { diffs, diffsTruncated } = readDiffs(listOf(content))
  // A line is kept only if it is a number; otherwise the place has a path alone. An empty list
  // leads to no `locations` key.
  const places = listOf(locations)
    .filter(isRecord)
    .map(({ path, line }) => ({ path: String(path), ...(typeof line === 'number' && { line }) }))
  return {
    ...(kind && { toolKind: kind }),
    ...(command && { command }),
    commandTruncated: command.length < input.length,
    ...(diffs.length > 0 && { diffs }),
    diffsTruncated,
    ...(places.length > 0 && { locations: places }),
  }
}

function readDiffs(content: readonly unknown[]): {
  diffs: NonNullable<ToolCallFacts['diffs']>
  diffsTruncated: boolean
} {
  const diffs: NonNullable<ToolCallFacts['diffs']> = []
  // What is left of the budget for the whole request. `take` lowers it by the length it really
  // returned and remembers a cut, so its calls depend on their order.
  let left = maxDiffLength
  let diffsTruncated = false
  const take = (text: string) => {
    const taken = clipText(text, left)
    left -= taken.length
    diffsTruncated ||= taken.length < text.length
    return taken
  }
  for (const item of content) {
    if (!isRecord(item) || item.type !== 'diff') continue
    // Reached with a further diff but no budget, so that diff is missing and the flag must be set
    // even if no text was clipped before. Diffs that use exactly 40,000 characters with none after
    // them aren't marked as cut.
    if (left <= 0) return { diffs, diffsTruncated: true }
    // The new text is taken first, so when room is short the old text is what suffers: with 10,000
    // left and 15,000 in each, the new text gets all 10,000.
    const newText = take(textOf(item.newText) ?? '')
    // Null says that there was no old text. It stays distinct from an empty string, which can also
    // be what clipping left over.
    const oldText = typeof item.oldText === 'string' ? take(item.oldText) : null
    const overwrites = readOverwriteMark(item._meta)
    diffs.push({ path: String(item.path), oldText, newText, ...(overwrites && { overwrites }) })
  }
  return { diffs, diffsTruncated }
}
