import type { JsonRecord } from '#common/json/read.ts'

export interface ModelMessage {
  role: 'user' | 'assistant'
  content: string
}

export interface ModelRequest {
  system?: string
  messages: readonly ModelMessage[]
  maxTokens?: number
  temperature?: number
  signal?: AbortSignal
}

/** What the endpoint did not send is absent. */
export interface ModelUsage {
  inputTokens?: number
  outputTokens?: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
  reasoningTokens?: number
  cost?: number
}

/** One conversation with a language model. The endpoint remembers nothing of it. */
export interface ModelSession {
  generate(request: ModelRequest): Promise<{ text: string; usage?: ModelUsage }>
}

/** What the model may call, with a JSON schema of its arguments. */
export interface ModelTool {
  name: string
  description: string
  parameters: object
}

export interface ToolCall {
  id: string
  name: string
  /** Null when the model wrote no JSON object. */
  arguments: JsonRecord | null
}

/** An answer with tool calls goes back into the history as it came, followed by one result for each call. */
export type ToolMessage =
  | ModelMessage
  | { role: 'assistant'; content: string; toolCalls: readonly ToolCall[] }
  | { role: 'tool'; toolCallId: string; content: string }

export interface ToolModelRequest extends Omit<ModelRequest, 'messages'> {
  messages: readonly ToolMessage[]
  tools?: readonly ModelTool[]
}

/** A conversation in which the model looks things up before it answers. */
export interface ToolModelSession {
  generate(request: ToolModelRequest): Promise<{ text: string; toolCalls: ToolCall[]; usage?: ModelUsage }>
}

interface ApiFailure {
  /** 0 when no answer came. */
  status: number
  url: string
  code?: string
  /** The account's credits are used up. */
  quota?: { id?: string; used?: number; limit?: number }
  cause?: unknown
}

/** The model endpoint refused a call, or answered what is no completion. */
export class QuillmereApiError extends Error {
  override name = 'QuillmereApiError'
  readonly status: number
  readonly url: string
  readonly code?: string
  readonly quota?: ApiFailure['quota']

  constructor(message: string, { status, url, code, quota, cause }: ApiFailure) {
    super(message, { cause })
    this.status = status
    this.url = url
    this.code = code
    this.quota = quota
  }
}

const optionalCounts = ['cacheReadTokens', 'cacheWriteTokens', 'reasoningTokens', 'cost'] as const

export function addModelUsage(a: ModelUsage, b: ModelUsage): ModelUsage {
  const sum: ModelUsage = {
    inputTokens: (a.inputTokens ?? 0) + (b.inputTokens ?? 0),
    outputTokens: (a.outputTokens ?? 0) + (b.outputTokens ?? 0),
  }
  for (const count of optionalCounts)
    if (a[count] !== undefined || b[count] !== undefined) sum[count] = (a[count] ?? 0) + (b[count] ?? 0)
  return sum
}
