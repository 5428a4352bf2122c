import { RequestError } from '@agentclientprotocol/sdk/unstable'
import type { JsonRecord } from '#common/json/read.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { ChatSession } from '../state.ts'

/** What the agent tells beyond the protocol. */
export function handleExtensionNotification(session: ChatSession, method: string, _params: JsonRecord): void {
  if (session.unhandledExtensionMethods.has(method)) return
  session.unhandledExtensionMethods.add(method)
  session.logger.debug('unhandled ACP extension notification', { method })
}

/** What the agent asks beyond the protocol. Whoever gets no answer waits for ever. */
export async function handleExtensionRequest(
  _session: ChatSession,
  method: string,
  _params: JsonRecord,
): Promise<unknown> {
  throw RequestError.methodNotFound(method)
}

/** An update of a session that the agent started beside this one. */
export function handleChildSessionUpdate(
  session: ChatSession,
  childSessionId: string,
  _update: AcpSessionUpdate,
  _at: number,
): void {
  session.logger.debug('update of an unknown session ignored', { childSessionId })
}
