import { RequestError } from '@agentclientprotocol/sdk/unstable'
import type { HostBeat } from '#backend/agents/adapters/members/chat.ts'
import type { JsonRecord } from '#common/json/read.ts'
import { askElicitation } from '../questions/elicitations.ts'
import { holdPlanReview } from '../questions/plan-reviews.ts'
import type { ChatSession } from '../state.ts'
import { grantsFolderTrust } from './folder-trust.ts'

/** Reads what the agent tells beyond the protocol. */
export function readHostBeats(session: ChatSession, method: string, params: JsonRecord): HostBeat[] {
  const { acpExtensions, unhandledExtensionMethods, logger } = session
  const parse = ownMember(acpExtensions.notifications, method)
  if (!parse) {
    if (!unhandledExtensionMethods.has(method)) logger.debug('unhandled ACP extension notification', { method })
    unhandledExtensionMethods.add(method)
    return []
  }
  try {
    return parse(params)
  } catch (err) {
    logger.warn('unreadable ACP extension notification', { method, err })
    return []
  }
}

/** Answers what the agent asks beyond the protocol. There must always be an answer, or the agent waits for ever. */
export async function handleExtensionRequest(
  session: ChatSession,
  method: string,
  params: JsonRecord,
): Promise<unknown> {
  const handler = ownMember(session.acpExtensions.requests, method)
  if (!handler) throw RequestError.methodNotFound(method)
  const readable = <Read>(read: Read | null): Read => {
    if (read === null) throw RequestError.invalidParams(undefined, handler.unreadable)
    return read
  }
  switch (handler.kind) {
    case 'folder-trust': {
      const request = readable(handler.read(params))
      const trusted = grantsFolderTrust(session, request, (env, workspace) => handler.refused(env, workspace))
      const { configKinds } = request
      session.logger.info('folder trust request answered', { sessionId: session.id, trusted, configKinds })
      return handler.wire(trusted)
    }
    case 'plan-review':
      return holdPlanReview(session, readable(handler.read(params)))
    case 'elicitation': {
      const question = readable(handler.read(params, session.acpSessionId ?? ''))
      return askElicitation(session, question.request, (response) => question.wire(response))
    }
  }
}

/** Finds a method in a table. Agents choose the name, so members that every object has must not count. */
const ownMember = <Value>(table: Readonly<Record<string, Value>>, name: string): Value | undefined =>
  Object.hasOwn(table, name) ? table[name] : undefined
