import type { ContentBlock } from '#common/session/acp.ts'
import type { AssistantContent, AssistantDraft, AssistantEntry } from '../entries.ts'
import type { StreamEdit } from './stream-edit.ts'

/** Appends text to a reply. A new message of the agent begins a new paragraph. */
export function appendAssistantContent<Reply extends AssistantContent>(reply: Reply, chunk: AssistantContent): Reply {
  const { lastSourceMessageId: before } = reply
  const { firstSourceMessageId: source } = chunk
  const beginsMessage = before !== undefined && source !== undefined && before !== source
  const content = [...reply.content]
  let first = content.length === 0 ? source : reply.firstSourceMessageId
  let startsParagraph = reply.pendingParagraphStart === true && before === source

  for (const [index, part] of chunk.content.entries()) {
    const last = content.at(-1)
    if (last?.type !== 'text' || part.type !== 'text') {
      content.push(part)
      startsParagraph = false
      continue
    }
    let { text } = last
    if (index === 0 && beginsMessage) {
      text = withoutTrailingSpace(text)
      if (text !== '') text += '\n\n'
      else if (content.length === 1) first = source
      startsParagraph = true
    }
    const added = startsParagraph ? part.text.replace(/^[\r\n]+/, '') : part.text
    startsParagraph &&= added === ''
    content[content.length - 1] = { ...last, text: text + added }
  }

  const sourceSeq = chunk.sourceSeq ?? reply.sourceSeq
  const completedAt = chunk.completedAt ?? reply.completedAt
  return {
    ...reply,
    content,
    ...(first !== undefined && { firstSourceMessageId: first }),
    lastSourceMessageId: chunk.lastSourceMessageId,
    ...(sourceSeq !== undefined && { sourceSeq }),
    ...(completedAt !== undefined && { completedAt }),
    pendingParagraphStart: chunk.pendingParagraphStart === true || startsParagraph,
  }
}

/**
 * Removes whitespace at the end. It uses no regular expression, because that would take quadratic time for a long run
 * of spaces.
 */
function withoutTrailingSpace(text: string): string {
  let end = text.length
  while (end > 0 && '\r\n '.includes(text[end - 1]!)) end--
  return text.slice(0, end)
}

/** Appends a part to the reply that a subagent is writing, or begins one. */
export function appendAssistantChunk(
  edit: StreamEdit,
  parentToolCallId: string | undefined,
  part: ContentBlock,
  sourceMessageId: string | undefined,
): void {
  const place = edit.rows.length - 1
  const last = edit.rows[place]
  const chunk = chunkOf(edit, part, sourceMessageId)
  if (last?.type === 'assistant' && continuesRow(last, parentToolCallId, sourceMessageId)) {
    edit.setRow(place, appendAssistantContent(last, chunk))
  } else if (isBlank([part])) {
    return
  } else {
    edit.addRow({ type: 'assistant', ...edit.startRow('ast'), ...chunk, ...(parentToolCallId && { parentToolCallId }) })
  }
  edit.set({ openReply: true })
}

function continuesRow(row: AssistantEntry, parentToolCallId: string | undefined, source: string | undefined): boolean {
  const { lastSourceMessageId: last } = row
  return row.parentToolCallId === parentToolCallId && (last === undefined || source === undefined || last === source)
}

/** Appends a part to the reply that the agent is writing, or begins one. */
export function streamReply(edit: StreamEdit, part: ContentBlock, sourceMessageId: string | undefined): void {
  // Text after a tool call belongs behind it, unless it is still the message that was there before.
  if (edit.state.deferredToolCalls.length > 0 && !continuesMessage(edit.state.activeAssistantDraft, sourceMessageId)) {
    commitAssistantDraft(edit)
  }
  const { activeAssistantDraft, streamingPreview } = edit.state
  const { id, sessionId, timestamp } = edit.startRow('ast')
  const draft = appendAssistantContent<AssistantDraft>(
    activeAssistantDraft ?? { id, sessionId, ...(timestamp && { timestamp }), content: [] },
    chunkOf(edit, part, sourceMessageId),
  )
  const isVisible = streamingPreview !== null || !isBlank(draft.content)
  edit.set({
    activeAssistantDraft: draft,
    streamingPreview: isVisible ? { id: draft.id, content: draft.content } : null,
  })
}

const continuesMessage = (draft: AssistantDraft | null, source: string | undefined) =>
  source !== undefined && draft?.lastSourceMessageId === source

function chunkOf({ record }: StreamEdit, part: ContentBlock, source: string | undefined): AssistantContent {
  return {
    content: [part],
    ...(source !== undefined && { firstSourceMessageId: source, lastSourceMessageId: source }),
    sourceSeq: record.seq,
    ...(record.at !== null && { completedAt: record.at }),
  }
}

const isBlank = (content: readonly ContentBlock[]) =>
  content.every((part) => part.type === 'text' && part.text.trim() === '')

/** Turns the reply that was being written into a row, followed by the tool calls that waited for it. */
export function commitAssistantDraft(edit: StreamEdit): void {
  const { activeAssistantDraft: draft, streamingPreview, deferredToolCalls } = edit.state
  if (!draft && deferredToolCalls.length === 0) return
  if (draft && streamingPreview) edit.addRow({ type: 'assistant', ...draft })
  edit.set({ activeAssistantDraft: null, streamingPreview: null, deferredToolCalls: [] })
  for (const call of deferredToolCalls) edit.addRow(call)
}

/** Appends to the agent's thought, or begins one. */
export function appendThoughtChunk(edit: StreamEdit, parentToolCallId: string | undefined, part: ContentBlock): void {
  if (part.type !== 'text') return
  const place = parentToolCallId === undefined ? lastRowOfAgent(edit) : edit.rows.length - 1
  const last = edit.rows[place]
  if (last?.type === 'thought' && last.parentToolCallId === parentToolCallId) {
    edit.setRow(place, { ...last, text: last.text + part.text, sourceSeq: edit.record.seq })
    return
  }
  if (part.text.trim() === '') return
  if (parentToolCallId === undefined) commitAssistantDraft(edit)
  edit.addRow({
    type: 'thought',
    ...edit.startRow('tht'),
    text: part.text,
    ...(parentToolCallId !== undefined && { parentToolCallId }),
  })
}

/**
 * The index of the agent's last row, without those of subagents, which may work while the agent thinks. It is -1 while
 * a reply is being written, because that comes after all rows.
 */
function lastRowOfAgent({ rows, state }: StreamEdit): number {
  if (state.streamingPreview) return -1
  return rows.findLastIndex(({ parentToolCallId }) => parentToolCallId === undefined)
}
