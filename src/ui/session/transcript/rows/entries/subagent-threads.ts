/*
 * Sorts transcript entries by the subagent they belong to, and derives from the tool call that
 * started a subagent its status, prompt, answer and number of steps. The grouping keeps its last
 * results in a module-wide cache, so that unchanged groups stay the same objects between calls. A
 * thread is put together from the entries that match the parent call, with the prompt before them
 * and the answer after them where these aren't there already.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type {
  AssistantEntry,
  ToolCallEntry,
  TranscriptEntry,
  UserEntry,
} from '#ui/session/transcript/stream/entries.ts'
import type { SubagentSteps } from '#ui/session/transcript/stream/stream-state.ts'

type ChildrenByParent = ReadonlyMap<string, readonly TranscriptEntry[]>

const noChildren: ChildrenByParent = new Map()
/**
 * The last result for each first child. Its equal parts are used again, because rows render anew when they get another
 * object.
 */
const known = new WeakMap<TranscriptEntry, ChildrenByParent>()

/** What each subagent has done, in order, by the tool call that started it. */
export function subagentChildrenByParent(entries: readonly TranscriptEntry[]): ChildrenByParent {
  let children: Map<string, readonly TranscriptEntry[]> | undefined
  let firstChild: TranscriptEntry | undefined
  for (const entry of entries) {
    if (entry.parentToolCallId === undefined) continue
    firstChild ??= entry
    children ??= new Map()
    // The cast is sound because each list in this map is an array made below; lists from an
    // earlier result come in only after this loop.
    const siblings = children.get(entry.parentToolCallId) as TranscriptEntry[] | undefined
    if (siblings) siblings.push(entry)
    else children.set(entry.parentToolCallId, [entry])
  }
  if (!children || !firstChild) return noChildren

  const before = known.get(firstChild)
  // The whole earlier map is returned only if it has as many parents and each list has equal
  // entries in the same order. If one of two subagents gets a new entry, the map is new, but the
  // other's list is still the earlier array.
  let isSame = before?.size === children.size
  for (const [parent, list] of children) {
    const listBefore = before?.get(parent)
    if (listBefore?.length === list.length && listBefore.every((entry, index) => entry === list[index])) {
      children.set(parent, listBefore)
    } else {
      isSame = false
    }
  }
  if (before && isSame) return before
  known.set(firstChild, children)
  return children
}

/** How many tool calls a subagent has made: those that the history has counted, loaded or not, and those since then. */
export function countSubagentSteps(
  toolCallId: string,
  loaded: readonly TranscriptEntry[],
  counted: SubagentSteps | undefined,
): number {
  // The id isn't used to filter here, so `loaded` must hold the entries of this subagent only.
  const calls = loaded.filter(({ type }) => type === 'tool_call')
  const before = counted?.byCard[toolCallId]
  if (!counted || before === undefined) return calls.length
  // With 5 steps counted as of update 40, loaded calls from updates 38, 41 and 42 give 5 + 2 = 7:
  // the one from 38 is in the 5 already. A call without a number is taken as 0, so that it isn't
  // counted twice.
  return before + calls.filter(({ sourceSeq = 0 }) => sourceSeq > counted.asOfSeq).length
}

export interface SubagentThread {
  items: readonly TranscriptEntry[]
  status: 'running' | 'completed' | 'failed'
}

export const subagentStatus = ({ status }: ToolCallEntry): SubagentThread['status'] =>
  status === 'completed' || status === 'failed' ? status : 'running'

/** The prompt that the agent gave to its subagent. */
export const subagentPrompt = ({ rawInput }: ToolCallEntry): string | undefined => textOf(recordOf(rawInput)?.prompt)

export const subagentType = ({ rawInput }: ToolCallEntry): string | undefined =>
  textOf(recordOf(rawInput)?.subagent_type)

/** The subagent's final answer, or why it failed. */
export function subagentResult({ content, rawOutput, subagentFailure }: ToolCallEntry): string | undefined {
  const texts = (content ?? []).map((block) =>
    block.type === 'content' && block.content.type === 'text' ? block.content.text : '',
  )
  // Text blocks come first, then the raw output; the failure is used only when both are empty.
  return texts.join('').trim() || textOf(rawOutput) || subagentFailure
}

/** The conversation of one subagent, from its prompt to its answer. */
export function subagentThreadItems(
  entries: readonly TranscriptEntry[],
  furtherEntries: readonly TranscriptEntry[],
  parent: ToolCallEntry,
  includesPrompt = true,
): SubagentThread {
  const { toolCallId, sessionId, timestamp, completedAt } = parent
  const items = [...entries, ...furtherEntries].filter((entry) => belongsToThread(entry, toolCallId))
  const status = subagentStatus(parent)

  const prompt = includesPrompt ? subagentPrompt(parent) : undefined
  if (prompt) {
    const first: UserEntry = { type: 'user', id: `${toolCallId}:prompt`, sessionId, timestamp, content: prompt }
    items.unshift(first)
  }
  const result = status === 'running' ? undefined : subagentResult(parent)
  // A subagent's last message is often its answer, which would otherwise stand there twice.
  if (result && !saysOnly(items.at(-1), result)) {
    const content: AssistantEntry['content'] = [{ type: 'text', text: result }]
    items.push({ type: 'assistant', id: `${toolCallId}:result`, sessionId, timestamp: completedAt, content })
  }
  return { items, status }
}

/**
 * The agent's later messages to the subagent are found by their origin, the other kinds by their
 * parent call. Kinds not named here stay out of the thread.
 */
function belongsToThread(entry: TranscriptEntry, toolCallId: string): boolean {
  switch (entry.type) {
    case 'assistant':
    case 'thought':
    case 'tool_call':
      return entry.parentToolCallId === toolCallId
    case 'user':
      return isForSubagent(entry, toolCallId)
    default:
      return false
  }
}

const isForSubagent = ({ origin }: UserEntry, toolCallId: string) =>
  origin?.kind === 'subagent' && origin.action === 'message' && origin.toolCallId === toolCallId

/**
 * A block that isn't text counts as a null character, so a message with the same words and
 * something else besides doesn't pass for the bare answer.
 */
const saysOnly = (entry: TranscriptEntry | undefined, text: string) =>
  entry?.type === 'assistant' &&
  entry.content.map((block) => (block.type === 'text' ? block.text : '\0')).join('') === text
