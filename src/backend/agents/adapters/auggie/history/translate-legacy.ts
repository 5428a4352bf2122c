import { isText } from '#common/json/checks.ts'
import { parseJson, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { ToolCallContent, ToolKind } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { clipText } from '#common/text/clip-text.ts'
import { patchedPaths } from '#backend/agents/adapters/shared/patch-text.ts'
import { tokensOf } from '#backend/agents/adapters/shared/token-usage.ts'
import { diffItem, endedCall, fromAgent, messageChunk } from '#backend/agents/adapters/shared/transcript-updates.ts'
import { thoughtChunks, titleWith, userChunk } from '#backend/agents/adapters/shared/transcript-updates.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'

/** What one replay remembers. */
export interface LegacyState {
  calls: Map<string, { kind: ToolKind; hasDiff: boolean }>
  /** Calls without a result yet. */
  open: Set<string>
}

const nodeTypes = { text: 0, toolResult: 1, toolUse: 5, thinking: 8, billing: 9, tokenUsage: 10 }

export function translateLegacyEntry(entry: unknown, state: LegacyState): SessionUpdate[] {
  const exchange = recordOf(entry)?.isHistorySummary === true ? undefined : recordOf(recordOf(entry)?.exchange)
  if (!exchange) return []
  const [request, response] = [recordsOf(exchange.request_nodes), recordsOf(exchange.response_nodes)]
  const resultOf = (node: JsonRecord) =>
    node.type === nodeTypes.toolResult ? recordOf(node.tool_result_node) : undefined
  const typedOf = (node: JsonRecord) =>
    node.type === nodeTypes.text ? textOf(recordOf(node.text_node)?.content) : undefined
  const answered = request.map((node) => resultOf(node)?.tool_use_id)
  const abandoned = [...state.open].filter((id) => !answered.includes(id))
  return [
    ...abandoned.flatMap((id) => endCall({ tool_use_id: id, is_error: true }, state)),
    ...request.flatMap((node) => [...userChunk(typedOf(node)), ...endCall(resultOf(node), state)]),
    ...(request.some(typedOf) ? [] : userChunk(exchange.request_message)),
    ...response.flatMap((node) => translateResponse(node, state)),
    ...(response.length === 0 ? messageChunk(exchange.response_text) : []),
  ]
}

export function legacyTurnFactsOf(entry: unknown): TurnFacts | null {
  const exchange = recordOf(entry)?.isHistorySummary === true ? undefined : recordOf(recordOf(entry)?.exchange)
  const nodes = recordsOf(exchange?.response_nodes)
  const usage = recordOf(nodes.find(({ type }) => type === nodeTypes.tokenUsage)?.token_usage)
  const id = textOf(exchange?.request_id)
  if (!usage || !id) return null
  const billing = recordOf(nodes.find(({ type }) => type === nodeTypes.billing)?.billing_metadata)
  const model = textOf(billing?.effective_model_name)
  return {
    request: {
      id,
      input: tokensOf(usage.input_tokens),
      output: tokensOf(usage.output_tokens),
      cacheRead: tokensOf(usage.cache_read_input_tokens),
      cacheWrite: tokensOf(usage.cache_creation_input_tokens),
    },
    ...(model && { model: { id: model, declared: 'response' } }),
  }
}

function translateResponse(node: JsonRecord, state: LegacyState): SessionUpdate[] {
  if (node.type === nodeTypes.text) return messageChunk(node.content)
  if (node.type === nodeTypes.thinking)
    return thoughtChunks(textOf(recordOf(node.thinking)?.content) ?? recordOf(node.thinking)?.summary)
  const use = node.type === nodeTypes.toolUse ? recordOf(node.tool_use) : undefined
  const toolCallId = textOf(use?.tool_use_id)
  if (!use || !toolCallId) return []
  const rawInput = recordOf(parseJson(textOf(use.input_json) ?? '')) ?? {}
  const { title, kind, content = [], paths = [rawInput.path] } = describeTool(textOf(use.tool_name) ?? 'Tool', rawInput)
  const locations = paths.filter(textOf).map((path) => ({ path: path as string }))
  state.calls.set(toolCallId, { kind, hasDiff: content.length > 0 })
  state.open.add(toolCallId)
  const shown = { ...(content.length > 0 && { content }), ...(locations.length > 0 && { locations }) }
  return [fromAgent({ sessionUpdate: 'tool_call', toolCallId, title, kind, status: 'pending', rawInput, ...shown })]
}

function endCall(result: JsonRecord | undefined, { calls, open }: LegacyState): SessionUpdate[] {
  const id = textOf(result?.tool_use_id)
  if (!result || !id) return []
  open.delete(id)
  const [call, failed] = [calls.get(id), result.is_error === true]
  return [endedCall(id, { failed, kind: call?.kind, texts: !failed && call?.hasDiff ? [] : [result.content] })]
}

function describeTool(
  name: string,
  input: JsonRecord,
): { title: string; kind: ToolKind; content?: ToolCallContent[]; paths?: unknown[] } {
  const path = textOf(input.path)
  switch (name === 'str-replace-editor' && input.command === 'view' ? 'view' : name) {
    case 'view':
      return { title: titleWith('Read', path), kind: 'read' }
    case 'codebase-retrieval':
      return { title: clipText(textOf(input.information_request) ?? name, 120), kind: 'search' }
    case 'launch-process':
      return { title: textOf(input.command) ?? 'Terminal', kind: 'execute' }
    case 'str-replace-editor': {
      const content = path ? editDiffs(path, input) : []
      return {
        title: titleWith('Edit', path),
        kind: 'edit',
        content,
        paths: content.length > 0 ? content.map(() => path) : undefined,
      }
    }
    case 'save-file':
      return {
        title: titleWith('Write', path),
        kind: 'edit',
        content: path ? diffItem(path, null, input.file_content) : [],
      }
    case 'apply_patch': {
      const paths = patchedPaths(textOf(input.input) ?? '')
      return { title: paths.length > 0 ? `Patch ${paths.join(', ')}` : 'Apply patch', kind: 'edit', paths }
    }
    case 'remove-files': {
      const paths = Array.isArray(input.file_paths) ? input.file_paths.filter(textOf) : []
      return { title: `Remove ${paths.join(', ') || 'files'}`, kind: 'delete', paths }
    }
    case 'web-fetch':
      return { title: titleWith('Fetch', input.url), kind: 'fetch' }
    case 'web-search':
      return { title: titleWith('Search', input.query), kind: 'search' }
    default:
      return { title: name, kind: 'other' }
  }
}

function editDiffs(path: string, input: JsonRecord): ToolCallContent[] {
  const pairs = new Map<number, { old: string; new: string }>()
  for (const [key, text] of Object.entries(input)) {
    const [, side, number = 0] = /^(old|new)_str(?:_(\d+))?$/.exec(key) ?? []
    if (side && isText(text))
      pairs.set(Number(number), { old: '', new: '', ...pairs.get(Number(number)), [side]: text })
  }
  return [...pairs].sort(([a], [b]) => a - b).flatMap(([, pair]) => diffItem(path, pair.old, pair.new))
}
