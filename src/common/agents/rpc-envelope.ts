import { RequestError } from '@agentclientprotocol/sdk/unstable'
import { isRecord, type JsonRecord } from '#common/json/read.ts'

export type JsonRpcId = string | number

/** Something to answer. */
export interface AcpRequest {
  jsonrpc: '2.0'
  id: JsonRpcId
  method: string
  params?: unknown
}

export interface AcpNotification {
  jsonrpc: '2.0'
  id?: undefined
  method: string
  params?: unknown
}

export type AcpResponse = { jsonrpc: '2.0'; id: JsonRpcId; method?: undefined } & (
  | { result: unknown; error?: undefined }
  | { error: AcpError }
)

export interface AcpError {
  code: number
  message: string
  data?: unknown
}

export type AcpMessage = AcpRequest | AcpNotification | AcpResponse

/** The agent failed at something and cannot say at what, so nobody waits for this answer. */
export class UnroutableRpcMessageError extends Error {
  override name = 'UnroutableRpcMessageError'

  constructor() {
    super('Agent reported an uncorrelated ACP error')
  }
}

/** What the agent answers to a request that it refuses. */
export class OrbiterRpcError extends RequestError {
  override name = 'OrbiterRpcError'

  constructor({ code, message, data }: AcpError) {
    super(code, message, data)
  }
}

/** Reads one line of an agent. Members that the protocol doesn't know stay where they are. */
export function parseAcpEnvelope(line: string): AcpMessage {
  const message: unknown = JSON.parse(line)
  if (!isRecord(message) || message.jsonrpc !== '2.0') throw new Error('Invalid ACP envelope')
  const has = (member: string) => Object.hasOwn(message, member)
  const hasMethod = typeof message.method === 'string'
  if (has('id')) {
    if (message.id === null && !hasMethod) throw new UnroutableRpcMessageError()
    if (typeof message.id !== 'string' && !Number.isSafeInteger(message.id)) throw new Error('Invalid ACP envelope')
  }
  if (hasMethod) {
    if (has('result') || has('error')) throw new Error('Invalid ACP request')
  } else if (has('method') || !has('id') || has('result') === has('error')) {
    throw new Error('Invalid ACP response')
  }
  if (has('error') && !isAcpError(message.error)) throw new Error('Invalid ACP error')
  return message as unknown as AcpMessage
}

function isAcpError(value: unknown): value is AcpError {
  return isRecord(value) && Number.isSafeInteger(value.code) && typeof value.message === 'string'
}

/** The `params` of a message; anything but an object counts as none. */
export const paramsOf = (params: unknown): JsonRecord => (isRecord(params) ? params : {})
