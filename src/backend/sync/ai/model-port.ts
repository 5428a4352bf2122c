/*
 * Turns a resolved endpoint into sessions in which a model can call tools, translating between the
 * program's messages and the chat-completions format. The endpoint is resolved once when a session
 * opens, and the session keeps it. The caller holds the history and passes all of it each time;
 * the session itself keeps only its conversation id and the model's thoughts by call id. A history
 * should therefore go back through the session that produced it, or its calls are sent without
 * those thoughts.
 */
import { randomUUID } from 'node:crypto'
import { parseJson, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { CodedError } from '#common/server/coded-error.ts'
import {
  completeChat,
  modelIdOf,
  readWords,
  withSystem,
  type AiProxyOptions,
  type ModelEndpoint,
} from './ai-proxy-model.ts'
import type { ModelEndpoints } from './model-endpoints.ts'
import type { ToolCall, ToolMessage, ToolModelSession } from './model-session.ts'

export const modelUserAgent = 'orvane/1.0'

const callThoughts = ['thought_signature', 'extra_content']
/**
 * These sit on the whole message, unlike the ones above, which sit on a single call.
 */
const messageThoughts = ['reasoning_content', 'reasoning_details']
/**
 * Null members are dropped like missing ones, so they are not sent back.
 */
const pick = (record: JsonRecord | undefined, names: readonly string[]) =>
  withoutUndefined(Object.fromEntries(names.map((name) => [name, record?.[name] ?? undefined])))

/** Where the next run's model calls go. Its refusals say what to do. */
export async function requireModelEndpoint(endpoints: Pick<ModelEndpoints, 'resolve'>): Promise<ModelEndpoint> {
  const endpoint = await endpoints.resolve()
  if (!endpoint)
    throw new CodedError(
      'no-model',
      'No language model is set up. Fill in "Model endpoint" and "Model" in the settings first.',
      { kind: 'unavailable' },
    )
  // This answer is a non-empty string and passes the check above, so it needs its own.
  if (endpoint === 'no-credentials')
    throw new CodedError('no-credentials', 'AI resolution requires authentication and organization', {
      kind: 'unavailable',
    })
  return endpoint
}

/** Opens the conversations in which conflicts are resolved. */
export const createModelPort =
  (endpoints: Pick<ModelEndpoints, 'resolve'>) =>
  async ({ repoId }: { repoId?: string } = {}): Promise<ToolModelSession> =>
    createToolSession({
      ...(await requireModelEndpoint(endpoints)),
      feature: 'conflict_resolution',
      action: 'resolve-conflicts',
      userAgent: modelUserAgent,
      repoId,
    })

export function createToolSession(options: AiProxyOptions & { action: string }): ToolModelSession {
  const conversationId = randomUUID()
  /**
   * What the model thought, by call. Some models refuse a history whose calls come back without it, in the endpoint's
   * own members.
   */
  const thoughts = new Map<string, { ofCall: object; ofMessage: object }>()

  const toWire = (message: ToolMessage) => {
    if (message.role === 'tool') return { role: 'tool', tool_call_id: message.toolCallId, content: message.content }
    // An assistant turn with an empty list of calls also leaves here, so `calls[0]` below exists.
    if (!('toolCalls' in message) || message.toolCalls.length === 0)
      return { role: message.role, content: message.content }
    // Arguments that could not be read are null and go back as "{}", so the history holds valid
    // JSON even where the model wrote none.
    const calls = message.toolCalls.map(({ id, name, arguments: given }) => ({
      id,
      type: 'function',
      function: { name, arguments: JSON.stringify(given ?? {}) },
      ...thoughts.get(id)?.ofCall,
    }))
    // Every call of an answer was stored with the same message members, so the first call's entry
    // is enough.
    const { ofMessage } = thoughts.get(calls[0]!.id) ?? {}
    // An empty text becomes null beside the calls.
    return { role: 'assistant', content: message.content || null, ...ofMessage, tool_calls: calls }
  }

  return {
    async generate({ system, messages, tools = [], maxTokens, temperature, signal }) {
      // Limits left undefined vanish when the body is written as JSON. `tools` is left out
      // altogether when there are none.
      const body = {
        model: modelIdOf(options),
        messages: withSystem(system, messages.map(toWire)),
        ...(tools.length > 0 && { tools: tools.map((tool) => ({ type: 'function', function: tool })) }),
        max_tokens: maxTokens,
        temperature,
      }
      const { message, usage } = await completeChat(options, options.action, conversationId, body, signal)
      const toolCalls = recordsOf(message?.tool_calls).flatMap((call): ToolCall[] => {
        const { name, arguments: written } = recordOf(call.function) ?? {}
        // A call without a name can't be carried out, so it is dropped and the caller owes it no
        // result.
        if (!textOf(name)) return []
        // Without an id from the endpoint, one is made up: the tool's result and the stored
        // thoughts both need it to find the call again.
        const id = textOf(call.id) ?? randomUUID()
        thoughts.set(id, { ofCall: pick(call, callThoughts), ofMessage: pick(message, messageThoughts) })
        // Missing arguments count as an empty object, while text such as "path: a" gives null,
        // which lets the caller tell the two apart.
        return [{ id, name: textOf(name)!, arguments: recordOf(parseJson(textOf(written) ?? '{}')) ?? null }]
      })
      return { text: readWords(message), toolCalls, ...(usage && { usage }) }
    },
  }
}
