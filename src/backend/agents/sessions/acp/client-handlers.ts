import { methods, RequestError } from '@agentclientprotocol/sdk/unstable'
import type { JsonRecord } from '#common/json/read.ts'
import { paramsOf } from '#common/agents/rpc-envelope.ts'

type Answer = unknown

/**
 * What an agent may ask of Orvane, and tell it. Handlers get the params as the agent sent them: agents use kinds and
 * members that the protocol's library doesn't know.
 */
export interface AcpClientHandlers {
  sessionUpdate(params: JsonRecord): void | Promise<void>
  requestPermission(params: JsonRecord): Promise<Answer>
  writeTextFile?(params: JsonRecord): Promise<Answer>
  readTextFile?(params: JsonRecord): Promise<Answer>
  createElicitation?(params: JsonRecord): Promise<Answer>
  completeElicitation?(params: JsonRecord): void | Promise<void>
  /** Handles every other request. */
  extMethod?(method: string, params: JsonRecord): Promise<Answer>
  /** Handles every other notification. */
  extNotification?(method: string, params: JsonRecord): void | Promise<void>
}

const { session, fs, elicitation } = methods.client

/** Answers a request of the agent. What nobody handles fails as "method not found". */
export async function serveAgentRequest(handlers: AcpClientHandlers, method: string, params: unknown): Promise<Answer> {
  const given = paramsOf(params)
  switch (method) {
    case session.requestPermission:
      return handlers.requestPermission(given)
    case fs.writeTextFile:
      return (await handlers.writeTextFile?.(given)) ?? {}
    case fs.readTextFile:
      if (handlers.readTextFile) return handlers.readTextFile(given)
      break
    case elicitation.create:
      if (handlers.createElicitation) return handlers.createElicitation(given)
  }
  // An agent that gets no answer waits for ever.
  if (!handlers.extMethod) throw RequestError.methodNotFound(method)
  return handlers.extMethod(method, given)
}

export function takeAgentNotification(
  handlers: AcpClientHandlers,
  method: string,
  params: unknown,
): void | Promise<void> {
  const given = paramsOf(params)
  if (method === session.update) return handlers.sessionUpdate(given)
  if (method === elicitation.complete && handlers.completeElicitation) return handlers.completeElicitation(given)
  return handlers.extNotification?.(method, given)
}
