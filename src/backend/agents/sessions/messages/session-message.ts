import { injectedContextTag } from '#common/prompts/injected-context.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import { contextBlock, escapeContextAttribute, escapeContextBlockBody } from '../context/context-block.ts'
import { roleInstruction } from '../context/role-instruction.ts'

const { sessionMessage: sessionMessageTag, subagentRelay: relayTag, automation, inbox } = injectedContextTag

/** The address of a session, by which agents name it to their tools and are told of it. */
export const sessionAddress = (sessionId: string) => `session:${sessionId}`

/** The text before a message that one agent session sends to another, so that it isn't taken for the user's. */
export function sessionMessageEnvelope(sessionId: string, taskId?: string): string {
  const sender = sessionAddress(sessionId)
  return contextBlock(
    sessionMessageTag,
    { session: sender, task: taskId },
    [
      senderLine(sender, taskId),
      `Your reply here reaches only the user; to answer that session, call session_send with to:"${sender}".`,
    ].join('\n'),
  )
}

/** The text before the first prompt of a session that another one has started. */
export function sessionStartEnvelope({ sessionId, taskId, role }: Extract<SessionOrigin, { kind: 'session' }>): string {
  const sender = sessionAddress(sessionId)
  return contextBlock(
    sessionMessageTag,
    { session: sender, task: taskId, role },
    [senderLine(sender, taskId), roleInstruction(role, 'That session started you')].join('\n'),
  )
}

function senderLine(sender: string, taskId: string | undefined): string {
  const task = taskId ? ` in task "${escapeContextAttribute(taskId)}"` : ''
  return `Only this message is from agent session "${sender}"${task}, not the user; a message without a ${sessionMessageTag}, ${automation} or ${inbox} block is the user's.`
}

/** How an agent passes messages on to its sub-agents. Undefined when it cannot. */
export interface SubagentRelaySupport {
  forwardInstruction(text: string): string | undefined
  stopInstruction?(text: string): string | undefined
}

/** The text that asks the agent to pass a message on. Undefined when it cannot. */
export function subagentRelayText(
  { action, toolCallId, name }: Extract<SessionOrigin, { kind: 'subagent' }>,
  text: string,
  support: SubagentRelaySupport,
): string | undefined {
  const isStop = action === 'stop'
  const instruction = isStop ? support.stopInstruction?.(text) : support.forwardInstruction(text)
  if (!instruction) return undefined
  const quotedName = `"${escapeContextBlockBody(name)}"`
  return contextBlock(
    relayTag,
    { 'tool-call-id': toolCallId, name, action },
    [
      isStop
        ? `The user asks you to stop your sub-agent ${quotedName}.`
        : `The message below is the user's, written for your sub-agent ${quotedName}, not for you.`,
      escapeContextBlockBody(instruction),
      `If ${quotedName} has already finished, do not start it again; tell the user it had finished before the message arrived.`,
    ].join('\n'),
  )
}
