/**
 * The one client for calls of a language model, in the common chat-completions format.
 *
 * To call a model, ask `ModelEndpoints` (one of the back end's services) anew for each run: `resolve()` says where calls go
 * and with which key, and reads the settings when it is asked. Give its answer to `createAiProxyModel` for sessions that
 * only talk, or call `createModelPort` for sessions with tools. A session holds no history: each call sends all messages.
 */
import { randomUUID } from 'node:crypto'
import { isCancellation } from '#common/async/cancellation.ts'
import { parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { Fetch } from '#backend/account/account-http.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { QuillmereApiError, type ModelSession, type ModelUsage } from './model-session.ts'

const defaultModel = 'gemini:gemini-3-flash-preview'

/** Where model calls go, and in whose name. */
export interface ModelEndpoint {
  apiBase: string
  fetch: Fetch
  model: string
  /** The account's access token, or the key for the person's own endpoint. */
  userToken: string | undefined
  /** Only for the maker's proxy; another endpoint gets none of its headers and members. */
  orgId: string | undefined
  /** Hears of every failed HTTP answer. */
  onError: (error: QuillmereApiError) => void
  onCall: (record: AiProxyCallRecord) => void
  log: ScopedLogger
}

export interface AiProxyOptions extends ModelEndpoint {
  feature: string
  userAgent: string
  taskId?: string
  repoId?: string
  action?: string
  taskType?: string
}

export interface AiProxyCallRecord {
  /** Milliseconds. */
  at: number
  action: string
  feature: string
  model: string | null
  conversationId: string
  outcome: 'ok' | 'error'
  httpStatus: number | null
  inputTokens: number | null
  outputTokens: number | null
  cacheReadTokens: number | null
  cacheWriteTokens: number | null
  thoughtTokens: number | null
  cost: number | null
  taskId: string | null
  repoId: string | null
}

export function createAiProxyModel(options: AiProxyOptions): { createSession(): ModelSession } {
  const { action = 'compose-changes' } = options
  const model = modelIdOf(options)
  return {
    createSession() {
      const conversationId = randomUUID()
      return {
        async generate({ system, messages, maxTokens, temperature, signal }) {
          const body = {
            model,
            messages: withSystem(
              system,
              messages.map(({ role, content }) => ({ role, content })),
            ),
            max_tokens: maxTokens,
            temperature,
          }
          const { message, usage } = await completeChat(options, action, conversationId, body, signal)
          return { text: readWords(message), ...(usage && { usage }) }
        },
      }
    },
  }
}

export const modelIdOf = ({ model }: Pick<ModelEndpoint, 'model'>): string => model || defaultModel

export const withSystem = (system: string | undefined, messages: readonly object[]): readonly object[] =>
  system === undefined ? messages : [{ role: 'system', content: system }, ...messages]

/**
 * What the model answered. Some endpoints on one's own machine leave in front of it what the model thought, or only that. The
 * first tag is missing where it is a part of what the model was asked.
 */
export function readWords(message: JsonRecord | undefined): string {
  const text = textOf(message?.content) ?? ''
  const isBegun = /^<\/think>\s*$/m.test(text) && !text.includes('<think>')
  return `${isBegun ? '<think>' : ''}${text}`.replace(/^\s*<think>[^]*?(?:<\/think>\s*|$)/, '')
}

/** One call, and its record, whether it answered or failed. */
export async function completeChat(
  options: AiProxyOptions,
  action: string,
  conversationId: string,
  body: { model: string; temperature?: number | undefined },
  signal: AbortSignal | undefined,
): Promise<{ message: JsonRecord | undefined; usage: ModelUsage | undefined }> {
  const call = { action, model: body.model, conversationId }
  try {
    const sent = { ...body, ...(options.orgId && { include_usage: true }) }
    const { data, status } = await postAiProxyRequest(options, action, conversationId, sent, signal)
    const usage = readUsage(data.usage)
    recordAiProxyCall(options, { ...call, outcome: 'ok', httpStatus: status }, usage)
    return { message: recordOf(recordOf(data.choices[0])?.message), usage }
  } catch (err) {
    const httpStatus = err instanceof QuillmereApiError ? err.status || null : null
    recordAiProxyCall(options, { ...call, outcome: 'error', httpStatus })
    throw err
  }
}

export async function postAiProxyRequest(
  options: AiProxyOptions,
  action: string,
  conversationId: string,
  body: { temperature?: number | undefined },
  signal: AbortSignal | undefined,
): Promise<{ data: JsonRecord & { choices: unknown[] }; url: string; status: number }> {
  const { apiBase, fetch, userToken, orgId, userAgent, taskType = 'message-prompt', onError, log } = options
  const url = `${apiBase}/chat/completions`
  const headers = {
    ...(userToken && { Authorization: `Bearer ${userToken}` }),
    ...(orgId && {
      'QM-Org-Id': orgId,
      'QM-Conversation-ID': conversationId,
      'QM-Task-Type': taskType,
      'QM-Action': action,
    }),
    'User-Agent': userAgent,
    'Content-Type': 'application/json',
  }
  const explain = (cause: unknown) =>
    signal?.aborted || isCancellation(cause)
      ? cause
      : new QuillmereApiError(noAnswer(url, cause), { status: 0, url, cause })
  const response = await fetch(url, { method: 'POST', headers, body: JSON.stringify(body), signal }).catch(
    (err: unknown) => {
      throw explain(err)
    },
  )
  const { status, statusText } = response
  if (!response.ok) {
    // Some endpoints repeat the key that they refuse.
    const sent = await response.text().catch(() => '')
    const text = userToken ? sent.replaceAll(userToken, '[key]') : sent
    log.child('sync:ai').info(`fetch ← ${status} ${statusText} body=${text.slice(0, 500)}`)
    // Models that reason often take no temperature but their own.
    if (status === 400 && body.temperature !== undefined && /temperature/i.test(text))
      return postAiProxyRequest(options, action, conversationId, { ...body, temperature: undefined }, signal)
    const { message = `${status} ${statusText}`.trim(), code, quota } = readApiError(text)
    const lead = orgId ? 'Quillmere AI proxy request failed' : 'The model endpoint refused the request'
    const isQuota = orgId && (status === 402 || /quota|credits/i.test(code ?? ''))
    const error = new QuillmereApiError(`${lead}: ${message}`, {
      status,
      url,
      code,
      quota: isQuota ? quota : undefined,
    })
    onError(error)
    throw error
  }
  const text = await response.text().catch((err: unknown) => {
    throw explain(err)
  })
  let data: JsonRecord | undefined
  try {
    data = recordOf(JSON.parse(text))
  } catch (cause) {
    throw new QuillmereApiError('Failed to parse JSON response from API', { status, url, cause })
  }
  const choices: unknown = data?.choices
  if (!Array.isArray(choices) || choices.length === 0) {
    throw new QuillmereApiError('Unexpected API response: missing choices array', { status, url })
  }
  return { data: { ...data, choices }, url, status }
}

function noAnswer(url: string, cause: unknown): string {
  const { host } = new URL(url)
  const isLate = (cause as { code?: unknown }).code === 'ETIMEDOUT'
  return isLate ? `The model at ${host} gave no answer in time.` : `The model at ${host} could not be reached.`
}

const numberOf = (value: unknown) => (typeof value === 'number' ? value : undefined)

function readApiError(text: string) {
  const body = recordOf(parseJson(text))
  const error = recordOf(body?.error) ?? body
  const { id, used, limit } = recordOf(error?.quota) ?? {}
  return {
    message: textOf(error?.message) ?? textOf(body?.error),
    code: textOf(error?.code),
    quota: { id: textOf(id), used: numberOf(used), limit: numberOf(limit) },
  }
}

function readUsage(value: unknown): ModelUsage | undefined {
  const usage = recordOf(value)
  const ofPrompt = recordOf(usage?.prompt_tokens_details)
  return (
    usage &&
    withoutUndefined({
      inputTokens: numberOf(usage.prompt_tokens),
      outputTokens: numberOf(usage.completion_tokens),
      cacheReadTokens: numberOf(ofPrompt?.cached_tokens),
      cacheWriteTokens: numberOf(ofPrompt?.cache_creation_input_tokens),
      reasoningTokens: numberOf(recordOf(usage.completion_tokens_details)?.reasoning_tokens),
      cost: numberOf(usage.cost),
    })
  )
}

/** A sink that fails never fails the call. */
function recordAiProxyCall(
  { feature, taskId, repoId, onCall, log }: AiProxyOptions,
  call: Pick<AiProxyCallRecord, 'action' | 'model' | 'conversationId' | 'outcome' | 'httpStatus'>,
  usage: ModelUsage = {},
): void {
  try {
    onCall({
      at: Date.now(),
      ...call,
      feature,
      inputTokens: usage.inputTokens ?? null,
      outputTokens: usage.outputTokens ?? null,
      cacheReadTokens: usage.cacheReadTokens ?? null,
      cacheWriteTokens: usage.cacheWriteTokens ?? null,
      thoughtTokens: usage.reasoningTokens ?? null,
      cost: usage.cost ?? null,
      taskId: taskId ?? null,
      repoId: repoId ?? null,
    })
  } catch (err) {
    log.child('sync:ai').info(`call not recorded: ${errorMessage(err)}`)
  }
}
