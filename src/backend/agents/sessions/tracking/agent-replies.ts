import { parentToolCallOf } from '#common/agents/tool-call-meta.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { clipText } from '#common/text/clip-text.ts'

/** What an agent said last in the turn that ends before `endIndex`: its text after the last tool call. */
export function lastAgentReply(log: readonly { update: SessionUpdate }[], endIndex: number): string {
  const texts: string[] = []
  for (let index = endIndex - 1; index >= 0; index--) {
    const entry = log[index]?.update
    if (!entry || opensTurn(entry) || closesTurn(entry)) break
    if (entry.type !== 'session_update' || isOfSubagent(entry.update)) continue
    if (entry.update.sessionUpdate === 'tool_call') break
    texts.push(messageTextOf(entry.update))
  }
  return texts.reverse().join('')
}

/** Keeps what each agent is saying in its current turn, or said in the last one. */
export interface ReplyTracker {
  note(key: string, entry: SessionUpdate): void
  /** Begins a new reply, for turns that begin without an entry of their own. */
  turnStarted(key: string): void
  /** The agent's reply; empty when it said nothing. @uncalled */
  replyOf(key: string): string
  forget(key: string): void
  clear(): void
}

const maxReplyLength = 16_384

/** @uncalled */
export function createReplyTracker(): ReplyTracker {
  const replies = new Map<string, { text: string; ended: boolean }>()

  return {
    note(key, entry) {
      if (opensTurn(entry)) {
        replies.delete(key)
        return
      }
      const reply = replies.get(key)
      if (closesTurn(entry)) {
        // A finished turn is announced with its reply, so that stays until the agent speaks again.
        if (reply) reply.ended = true
        return
      }
      if (entry.type !== 'session_update' || isOfSubagent(entry.update)) return
      if (entry.update.sessionUpdate === 'tool_call') {
        replies.delete(key)
        return
      }
      const text = messageTextOf(entry.update)
      if (text === '') return
      const before = reply && !reply.ended ? reply.text : ''
      if (before.length < maxReplyLength) {
        replies.set(key, { text: clipText(before + text, maxReplyLength), ended: false })
      }
    },
    turnStarted: (key) => void replies.delete(key),
    replyOf: (key) => replies.get(key)?.text ?? '',
    forget: (key) => void replies.delete(key),
    clear: () => replies.clear(),
  }
}

const turnStartNotices = new Set(['inbox_wake', 'limit_continue', 'turn_retry'])

function opensTurn(entry: SessionUpdate): boolean {
  if (entry.type === 'session_update') return entry.update.sessionUpdate === 'user_message_chunk'
  return entry.type === 'user_prompt' || (entry.type === 'status' && turnStartNotices.has(entry.notice?.kind ?? ''))
}

function closesTurn(entry: SessionUpdate): boolean {
  return entry.type === 'turn_complete' || entry.type === 'turn_closed'
}

/** Whether an update comes from a sub-agent, whose words are no part of the agent's own reply. */
export const isOfSubagent = ({ _meta: meta }: AcpSessionUpdate): boolean => parentToolCallOf(meta) !== undefined

function messageTextOf(update: AcpSessionUpdate): string {
  return update.sessionUpdate === 'agent_message_chunk' && update.content.type === 'text' ? update.content.text : ''
}
