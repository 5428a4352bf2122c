/*
 * Walks the log once to gather drafts, then filters, renders and numbers them. `open` carries the
 * message that chunks are still joined to, and `toolCalls` keeps one view for each call id, so
 * later updates reach the draft made earlier. Tool calls are rendered after the walk and thus show
 * the state they ended in. The order of the log matters, since whatever is added in between parts
 * the text around it.
 */
import { textOf, type JsonRecord } from '#common/json/read.ts'
import { stripInjectedContext } from '#common/prompts/injected-context.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type { SessionUpdate, UserPromptUpdate } from '#common/session/updates.ts'
import type { DetailLevel, ProjectedMessage } from '../transcript-reader/transcript-pages.ts'
import { contentBlockText } from './content-blocks.ts'
import { describeAcpSessionUpdate, describeSessionEvent } from './event-texts.ts'
import { applyToolCallUpdate, emptyToolCallView, renderToolCallText, type ToolCallView } from './tool-call-text.ts'
import { createUpdateOutlineFilter } from './update-outline.ts'
import { membersOf } from './members.ts'

/** The events without which a conversation is misunderstood. All others are shown at `raw` only. */
const cleanEvents: ReadonlySet<SessionUpdate['type']> = new Set([
  'permission_request',
  'permission_resolved',
  'elicitation_request',
  'elicitation_resolved',
  'error',
])

const speakers: Readonly<Record<string, string>> = {
  user_message_chunk: 'user',
  agent_message_chunk: 'agent',
  agent_thought_chunk: 'thought',
}

/**
 * A message in the making. `toolCall` is rendered at the end, and `messageId` serves only to join
 * chunks; neither is part of the result.
 */
type Draft = Omit<ProjectedMessage, 'number'> & { toolCall?: ToolCallView; messageId?: string | undefined }

/**
 * Turns a log into numbered messages. `outline` holds only what user and agent said, `clean` also tool calls, plans,
 * questions and errors, and `raw` every entry.
 */
export function projectMessages(updates: readonly SequencedUpdate[], detail: DetailLevel): ProjectedMessage[] {
  const drafts: Draft[] = []
  const toolCalls = new Map<string, ToolCallView>()
  const outline = detail === 'outline' ? createUpdateOutlineFilter() : undefined
  /** The message that goes on with the next chunk of the same speaker. */
  let open: Draft | undefined

  // Any new draft closes the open one, so text before and after a tool call stays apart.
  // `takeChunk` has to set `open` after this call, as it is cleared here.
  function add(draft: Draft): Draft {
    drafts.push(draft)
    open = undefined
    return draft
  }

  function takeChunk(seq: number, role: string, update: JsonRecord): void {
    const messageId = textOf(update.messageId)
    const text = contentBlockText(update.content)
    // A missing id on either side fits any message. Chunks `a` with id m1, `b` with none and `c`
    // with m2 give `ab` and `c`, because the draft keeps m1.
    if (open?.role === role && (!messageId || !open.messageId || messageId === open.messageId)) open.text += text
    else open = add({ seq, role, text, messageId })
  }

  function takeToolCall(seq: number, update: JsonRecord): void {
    const id = textOf(update.toolCallId) ?? ''
    const known = toolCalls.get(id)
    const toolCall = known ?? emptyToolCallView()
    applyToolCallUpdate(toolCall, update)
    toolCalls.set(id, toolCall)
    // Draft and map share one view, so an update to a known call changes the earlier message and
    // needs no new one. At `outline` each update adds a draft all the same: it is filtered out
    // later, but ends the open message.
    if (!known || outline) add({ seq, role: 'tool', text: '', toolCall })
  }

  // An event that isn't shown leaves `open` alone, so the text around it runs on as one message.
  function takeEvent(seq: number, text: string | undefined, isShown: boolean): void {
    if (text && isShown) add({ seq, role: 'event', text })
  }

  for (const { seq, update: stored } of updates) {
    const entry = outline ? outline(stored) : stored
    if (!entry) continue
    if (entry.type === 'user_prompt') add({ seq, role: 'user', text: promptText(entry) })
    else if (entry.type !== 'session_update') {
      // The end of a turn closes the message even where the event is hidden, or two turns could
      // run into one.
      if (entry.type === 'turn_complete' || entry.type === 'turn_closed') open = undefined
      takeEvent(seq, describeSessionEvent(entry), detail === 'raw' || cleanEvents.has(entry.type))
    } else {
      const update = membersOf(entry.update)
      const kind = textOf(update.sessionUpdate) ?? ''
      // `Object.hasOwn` keeps a kind such as `constructor` from matching an inherited member.
      if (Object.hasOwn(speakers, kind)) takeChunk(seq, speakers[kind]!, update)
      else if (kind === 'tool_call' || kind === 'tool_call_update') takeToolCall(seq, update)
      else if (kind === 'plan') add({ seq, role: 'plan', text: planText(update.entries) })
      else takeEvent(seq, describeAcpSessionUpdate(entry.update), detail === 'raw')
    }
  }

  const isShown = (role: string) =>
    detail === 'outline' ? role === 'user' || role === 'agent' : detail === 'raw' || role !== 'thought'
  // Numbers are given after empty texts are dropped, so they run from 1 without gaps.
  return drafts
    .filter(({ role }) => isShown(role))
    .map(({ seq, role, text, toolCall }) => {
      if (toolCall) return { seq, role, text: renderToolCallText(toolCall, detail).text }
      return { seq, role, text: (role === 'user' && detail !== 'raw' ? stripInjectedContext(text) : text).trim() }
    })
    .filter(({ text }) => text !== '')
    .map((message, index) => ({ number: index + 1, ...message }))
}

const promptText = ({ text, attachments = [] }: UserPromptUpdate): string =>
  [text, ...attachments.map(({ name }) => `[attached: ${name}]`)].join('\n')

/**
 * A value that is no array gives an empty text, so the plan is dropped later. An entry without
 * members still gets a line, as `pending`.
 */
const planText = (entries: unknown): string =>
  (Array.isArray(entries) ? entries : [])
    .map(membersOf)
    .map(({ status, content }) => `- [${textOf(status) ?? 'pending'}] ${textOf(content) ?? ''}`)
    .join('\n')
