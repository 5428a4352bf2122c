import { parentToolCallOf, readSubagentThreadLink } from '#common/agents/tool-call-meta.ts'
import { stripInjectedContext } from '#common/prompts/injected-context.ts'
import type { AcpSessionUpdate, ContentBlock } from '#common/session/acp.ts'
import { readPlanReviewMark } from '#common/session/plan-review-mark.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { followPlan, noPlan, type PlanContext } from './plan-context.ts'

/**
 * How good a place an entry is for beginning a page. 0: in the middle of something; 1: at a block; 2: at a turn of the
 * person.
 */
export type Cut = 0 | 1 | 2

/**
 * What a reader of pages needs to know of an entry without reading it. The keys in `refs` tie entries together:
 * `q:` a queued prompt, `req:` a request, `tc:` a tool call, `p:` the tool call whose subagent the entry belongs to,
 * `cx:` a subagent's thread, `close:` the end of a turn, and the plain `approve` and `plan`.
 */
export interface EntryDescriptor {
  cut: Cut
  refs: string[]
}

/** What an entry's descriptor depends on of the entries before it. Plain JSON: it is stored between runs. */
export interface IndexContext {
  /** Whether the agent may be repeating the prompt that it was just given. */
  echo: boolean
  /** The text of a user message that the agent replays, until some of it is visible. */
  replay: { text: string; shown: boolean } | null
  /** Whether the last block began a turn of the person. */
  lastIsUser: boolean
  /** The message that the agent is streaming in the main conversation. */
  main: string | null
  sub: string | null
  plan: PlanContext
}

export const startOfLog: IndexContext = {
  echo: false,
  replay: null,
  lastIsUser: false,
  main: null,
  sub: null,
  plan: noPlan,
}

type RunContext = Omit<IndexContext, 'plan'>

/** The context after a block that stands for itself. */
const neutral: RunContext = { echo: false, replay: null, lastIsUser: false, main: null, sub: null }
/**
 * What changes in the context after something that ends the person's message, but not the message that the agent is
 * streaming.
 */
const userEnded = { echo: false, replay: null, lastIsUser: false }
const turnEnded = { ...userEnded, main: null }

interface Description extends EntryDescriptor {
  context: IndexContext
}

/**
 * Describes the next entry of a log. An entry that makes no sense is linked to nothing, and never fails the whole log.
 */
export function describeEntry(context: IndexContext, entry: SessionUpdate): Description {
  try {
    const { cut, refs, run } = describeRun(context, entry)
    const { concerned, after: plan } = followPlan(context.plan, entry)
    return { cut, refs: concerned ? [...refs, 'plan'] : refs, context: { ...context, ...run, plan } }
  } catch {
    return { cut: 0, refs: [], context }
  }
}

interface RunDescription extends EntryDescriptor {
  run?: Partial<RunContext>
}

function describeRun(context: IndexContext, entry: SessionUpdate): RunDescription {
  switch (entry.type) {
    case 'prompt_queued':
    case 'prompt_dropped':
      return { cut: 0, refs: [`q:${entry.promptId}`] }
    case 'prompts_held':
      return { cut: 0, refs: entry.promptIds.map((id) => `q:${id}`) }
    case 'user_prompt': {
      const { promptId, origin, approvesPlan } = entry
      const isForSubagent = origin?.kind === 'subagent' && origin.action === 'message'
      return {
        cut: 2,
        refs: [
          ...(promptId ? [`q:${promptId}`] : []),
          ...(approvesPlan ? ['approve'] : []),
          ...(isForSubagent ? [`p:${origin.toolCallId}`] : []),
        ],
        run: { echo: true, replay: null, lastIsUser: true, main: null, sub: null },
      }
    }
    case 'permission_request':
      return { cut: 1, refs: [`req:${entry.requestId}`, `tc:${entry.toolCall.toolCallId}`], run: neutral }
    case 'elicitation_request':
      return {
        cut: 1,
        refs: [`req:${entry.requestId}`, ...(entry.toolCallId ? [`tc:${entry.toolCallId}`] : [])],
        run: neutral,
      }
    case 'permission_resolved':
    case 'elicitation_resolved':
      return { cut: 0, refs: [`req:${entry.requestId}`], run: userEnded }
    case 'status':
    case 'shared_context_update':
      return { cut: 1, refs: [], run: neutral }
    case 'turn_closed':
      return { cut: 0, refs: [`close:${entry.scope}`], run: turnEnded }
    case 'turn_complete':
      return { cut: 0, refs: [entry.stopReason === 'end_turn' ? 'close:complete' : 'close:turn'], run: turnEnded }
    case 'error':
      return { cut: 0, refs: ['close:process'], run: turnEnded }
    case 'session_update':
      return describeAgentUpdate(context, entry.update)
    default:
      return { cut: 0, refs: [], run: userEnded }
  }
}

function describeAgentUpdate(context: IndexContext, update: AcpSessionUpdate): RunDescription {
  const parent = parentToolCallOf(update._meta)
  const parentRefs = parent ? [`p:${parent}`] : []
  switch (update.sessionUpdate) {
    case 'user_message_chunk':
      return { refs: parentRefs, ...describeUserContent(context, update.content) }
    case 'agent_message_chunk':
    case 'agent_thought_chunk': {
      const message = `${update.sessionUpdate}:${update.messageId ?? ''}`
      const streaming = parent ? { sub: `${parent}:${message}` } : { main: message }
      const goesOn = parent ? context.sub === streaming.sub : context.main === streaming.main
      return { cut: goesOn ? 0 : 1, refs: parentRefs, run: { ...userEnded, ...streaming } }
    }
    case 'tool_call':
    case 'tool_call_update': {
      const review = readPlanReviewMark(update._meta)
      const thread = readSubagentThreadLink(update)
      const refs = [
        ...(review ? [`req:${review.requestId}`] : []),
        `tc:${update.toolCallId}`,
        ...parentRefs,
        ...(thread ? [`cx:${thread.threadId}`] : []),
      ]
      // An update tells more of an earlier call; text that streams beside it goes on.
      if (update.sessionUpdate === 'tool_call_update') return { cut: 0, refs, run: userEnded }
      return { cut: 1, refs, run: parent ? { ...userEnded, sub: null } : neutral }
    }
    case 'subagent_spawned':
      return { cut: 0, refs: [`tc:${update.toolCallId}`, ...parentRefs], run: userEnded }
    case 'plan':
    case 'notice':
    case 'compaction_update':
      return { cut: 1, refs: parentRefs, run: neutral }
    default:
      // Options, usage and the like show nothing in the transcript.
      return { cut: 0, refs: parentRefs }
  }
}

/** Describes a part of a user message that the agent replays. The turn begins where some of its text first shows. */
function describeUserContent(context: IndexContext, content: ContentBlock): { cut: Cut; run?: Partial<RunContext> } {
  if (context.echo) return { cut: 0 }
  const agentEnded = { main: null, sub: null }
  switch (content.type) {
    case 'text': {
      if (context.replay?.shown) return { cut: 0, run: agentEnded }
      const text = (context.replay?.text ?? '') + content.text
      const shown = stripInjectedContext(text).trim() !== ''
      if (!shown) return { cut: 0, run: { ...agentEnded, replay: { text, shown } } }
      return { cut: 2, run: { ...agentEnded, replay: { text: '', shown }, lastIsUser: true } }
    }
    case 'image':
    case 'resource':
    case 'resource_link':
      return { cut: context.lastIsUser ? 0 : 2, run: { ...agentEnded, lastIsUser: true } }
    default:
      return { cut: 0, run: agentEnded }
  }
}
