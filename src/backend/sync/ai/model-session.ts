export interface ModelRequest {
  system?: string
  messages: readonly { role: 'user' | 'assistant'; content: string }[]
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

interface ApiFailure {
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
