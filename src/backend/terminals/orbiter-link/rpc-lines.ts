import { methods, RequestError } from '@agentclientprotocol/sdk/unstable'
import type { JsonRpcId } from '#common/agents/rpc-envelope.ts'
import type { OrbiterDelivery, RpcId } from '#backend/storage/ledger/request-ledger.ts'
import { isRecord, parseJson } from '#common/json/read.ts'
import { rpcCodes } from '#common/json/rpc-codes.ts'

/** The id of a JSON-RPC message as the ledger stores it. */

export const toRpcId = (id: JsonRpcId): RpcId => ({
  type: typeof id === 'number' ? 'number' : 'string',
  value: String(id),
})

export const fromRpcId = ({ type, value }: RpcId): JsonRpcId => (type === 'number' ? Number(value) : value)

export const requestLine = (id: JsonRpcId, method: string, params: unknown) =>
  JSON.stringify({ jsonrpc: '2.0', id, method, params })

export const notificationLine = (method: string, params: unknown) => JSON.stringify({ jsonrpc: '2.0', method, params })

export const resultLine = (id: JsonRpcId, result: unknown) =>
  JSON.stringify({ jsonrpc: '2.0', id, result: result ?? null })

export function failureLine(id: JsonRpcId, failure: unknown): string {
  const message = failure instanceof Error ? failure.message : 'Client request failed'
  const { code, data } = failure instanceof RequestError ? failure : { code: rpcCodes.internalError, data: undefined }
  return JSON.stringify({ jsonrpc: '2.0', id, error: { code, message, ...(data !== undefined && { data }) } })
}

/** An error response in the place of an answer that is too large to be sent. */
export const oversizeLine = (id: JsonRpcId, { message }: Error) =>
  JSON.stringify({ jsonrpc: '2.0', id, error: { code: rpcCodes.serverError, message } })

/** Identifies a delivery, so that a line is never queued twice. */
export function deliveryKey(delivery: OrbiterDelivery): string {
  if (delivery.frameKind === 'notification') return `n:${delivery.notificationId}`
  return `${delivery.frameKind}:${delivery.rpcId.type}:${delivery.rpcId.value}`
}

const signIn = methods.agent.authenticate
const signInMark = `"method":"${signIn}"`

/**
 * The line as the ledger keeps it: without the secrets that a person typed to sign in, which the agent gets only once.
 * A null in their place tells that they are missing.
 */
export function storedLine(line: string): string {
  if (!line.includes(signInMark)) return line
  const message = parseJson(line)
  if (!isRecord(message) || message.method !== signIn || !isRecord(message.params) || !message.params._meta) return line
  return JSON.stringify({ ...message, params: { ...message.params, _meta: null } })
}

/** Whether a stored request lacks such a secret. It can't be sent again, and the person has to sign in anew. */
export function lacksSecret(line: string): boolean {
  if (!line.includes(signInMark)) return false
  const message = parseJson(line)
  return isRecord(message) && message.method === signIn && isRecord(message.params) && message.params._meta === null
}
