/*
 * Builds the session updates for a tool call's whole life: its start, progress, result, hook
 * response, denial or missing end. The look of a call comes from the reporter for its tool name;
 * this code adds the status, the metadata and the form that the receiver can show. Updates belong
 * together only by their toolCallId, so callers must pass the same tool use to toolCall, result
 * and hookResult. Command output takes one of two routes, terminal metadata or fenced text,
 * depending on the receiver's capabilities.
 */
import type { ToolCallContent, ToolCallLocation, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable'
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import { textItem } from './file-changes.ts'
import { fenced, genericResult, reporterOf, type ResultFacts, type ToolFacts } from './reporters.ts'

export interface ToolUse {
  id: string
  name: string
  input: JsonRecord
}

/** What the receiver of the updates can show. */
export interface ClientCapabilities {
  /**
   * Without this, command output is sent as fenced text.
   */
  terminalOutput: boolean
  /**
   * Only chooses the metadata key under which output is sent; it has no effect unless
   * terminalOutput is set.
   */
  terminalOutputDelta: boolean
}

interface CallOptions {
  cwd?: string
  /**
   * Takes the place of the content that the reporter would give.
   */
  previewContent?: ToolCallContent[]
}

const contentOf = ({ display = [], change = [] }: ToolFacts) => [...display, ...change]

/** The one place where Claude Code's tool calls and their results become updates. Holds no state. */
export class ClaudeToolCallTranslator {
  readonly #capabilities: ClientCapabilities
  /**
   * When set, hookResult and permissionDenied trim what they put into the metadata.
   */
  readonly #keepsMeta: boolean

  /** `keepsMeta`: the receiver stores metadata, so whole tool responses are left out of it. */
  constructor(capabilities: ClientCapabilities, { keepsMeta = false } = {}) {
    this.#capabilities = capabilities
    this.#keepsMeta = keepsMeta
  }

  toolUseMeta({ name }: ToolUse) {
    return { claudeCode: { toolName: name } }
  }

  toolCall(use: ToolUse, { cwd, previewContent }: CallOptions = {}): AcpSessionUpdate {
    const facts = reporterOf(use.name).toolUse(use.input, cwd)
    // Announces a terminal under the id of the call. The result later refers to the same id, so
    // its output lands in this terminal.
    const isTerminal = facts.command && this.#capabilities.terminalOutput
    return {
      sessionUpdate: 'tool_call',
      toolCallId: use.id,
      name: use.name,
      rawInput: use.input,
      status: 'pending',
      title: facts.title,
      kind: facts.kind,
      content: previewContent ?? contentOf(facts),
      ...(facts.locations?.length && { locations: facts.locations }),
      _meta: { ...this.toolUseMeta(use), ...(isTerminal && { terminal_info: { terminal_id: use.id } }) },
    }
  }

  /** The call as a request for permission shows it. @uncalled */
  permissionToolCall(
    use: ToolUse,
    options: CallOptions & {
      extraLocations?: ToolCallLocation[]
      fallbackContent?: ToolCallContent[]
      title?: string
      meta?: JsonRecord
    } = {},
  ): ToolCallUpdate {
    const { cwd, previewContent, extraLocations, fallbackContent = [], title, meta } = options
    const facts = reporterOf(use.name).toolUse(use.input, cwd)
    const content = contentOf(facts)
    return {
      toolCallId: use.id,
      name: use.name,
      status: 'pending',
      rawInput: use.input,
      title: title ?? facts.title,
      kind: facts.kind,
      content: previewContent ?? (content.length > 0 ? content : fallbackContent),
      ...((facts.locations ?? extraLocations) && {
        locations: [...(facts.locations ?? []), ...(extraLocations ?? [])],
      }),
      ...(meta && { _meta: meta }),
    }
  }

  /**
   * Gives one update, or two for a command shown in a terminal: the output first, then the status
   * and exit.
   */
  result(
    use: ToolUse,
    result: JsonRecord,
    options: { structured?: unknown; nonExecution?: JsonRecord; cancelled?: boolean } = {},
  ): AcpSessionUpdate[] {
    const { structured, nonExecution, cancelled } = options
    const reporter = reporterOf(use.name)
    const { terminalOutput } = this.#capabilities
    const context = { input: use.input, result, structured: recordOf(structured) ?? {}, terminalOutput }
    // Both the missing handler and the handler that returns undefined end in the generic view; an
    // empty object from a handler does not.
    const facts =
      (result.is_error ? reporter.errorResult?.(context) : reporter.toolResult?.(context)) ?? genericResult(result)
    // The terminal metadata is split off here, so that only fields of the update itself are spread
    // into it below.
    const { output, exit, ...fields } = this.fieldsOfResult(use, result, facts)
    // A result can fail without being marked as an error: the call never executed, was cancelled,
    // or its command was interrupted.
    const hasFailed = result.is_error || nonExecution || cancelled || facts.command?.interrupted
    const about = { sessionUpdate: 'tool_call_update', toolCallId: use.id } as const
    // Raw output is left out where the terminal output already carries it, or where the reporter
    // set the key `rawOutput`. The spread of the remaining fields skips undefined ones, so that
    // key itself isn't sent.
    const main: AcpSessionUpdate = {
      ...about,
      status: hasFailed ? 'failed' : 'completed',
      ...(!output && !('rawOutput' in facts) && { rawOutput: result.content }),
      ...withoutUndefined(fields),
      _meta: { claudeCode: { toolName: use.name, ...nonExecution }, ...exit },
    }
    // The output must come before the main update, which reports the terminal's exit.
    return output ? [{ ...about, _meta: output }, main] : [main]
  }

  /** `output` and `exit` are the metadata of a terminal. */
  fieldsOfResult(
    use: ToolUse,
    result: JsonRecord,
    { command, ...facts }: ResultFacts,
  ): Omit<ResultFacts, 'command'> & { output?: JsonRecord; exit?: JsonRecord } {
    if (!command) return facts
    const { terminalOutput, terminalOutputDelta } = this.#capabilities
    // The result block's own reference stands in when the tool use has no id.
    const id = textOf(use.id) ?? textOf(result.tool_use_id)
    if (!terminalOutput || !id) {
      // Blank output gives no content at all instead of an empty fence.
      return command.output.trim() ? { content: [textItem(fenced(command.output.trimEnd(), 'console'))] } : {}
    }
    const key = terminalOutputDelta ? 'terminal_output_delta' : 'terminal_output'
    // The terminal item holds only a reference; the text and the exit code travel in the metadata.
    // An unknown exit code becomes null.
    return {
      content: [{ type: 'terminal', terminalId: id }],
      output: { [key]: { terminal_id: id, data: command.output } },
      exit: { terminal_exit: { terminal_id: id, exit_code: command.exitCode ?? null, signal: null } },
    }
  }

  /** What the tool's own response adds, such as the true diff of an edit. */
  hookResult(use: ToolUse, response: unknown): AcpSessionUpdate | undefined {
    const change = reporterOf(use.name).hookResult?.(response)
    // A change without content is dropped, so the update doesn't carry empty lists.
    const fields = change?.content.length ? change : undefined
    const toolResponse = this.#keepsMeta ? keptOf(response) : response
    // With a trimmed response and no diff the update would say nothing, so none is made.
    if (this.#keepsMeta && !toolResponse && !fields) return undefined
    const claudeCode = withoutUndefined({ toolName: use.name, toolResponse })
    return { sessionUpdate: 'tool_call_update', toolCallId: use.id, ...fields, _meta: { claudeCode } }
  }

  /** What the agent has recalled from its memory, as a tool call. @uncalled */
  memoryRecall(recall: {
    uuid: string
    mode: string
    memories: { path: string; content?: string }[]
  }): AcpSessionUpdate {
    const { uuid, mode, memories } = recall
    const shown =
      mode === 'synthesize'
        ? {
            title: 'Recalled synthesized memory',
            content: memories.flatMap(({ content }) => (content ? [textItem(content)] : [])),
          }
        : {
            title: `Recalled ${memories.length} ${memories.length === 1 ? 'memory' : 'memories'}`,
            locations: memories.map(({ path }) => ({ path })),
          }
    const _meta = { claudeCode: { toolName: 'memory_recall', toolResponse: { mode } } }
    return { sessionUpdate: 'tool_call', toolCallId: uuid, kind: 'read', status: 'completed', ...shown, _meta }
  }

  permissionDenied(denial: {
    toolCallId: string
    toolName: string
    parentToolUseId?: string
    decisionReason?: string
    decisionReasonType?: string
    message: string
  }): AcpSessionUpdate {
    const { toolCallId, toolName, parentToolUseId, decisionReason, decisionReasonType, message } = denial
    const addsSomething = decisionReason && message && decisionReason !== message
    // When metadata is stored, the message is added only if it differs from the reason, because
    // the failure text already shows one of them. With reason "rule" and message "No access", the
    // text shows "rule" and the metadata keeps "No access".
    const texts = this.#keepsMeta ? addsSomething && { message } : { decisionReason, message }
    const toolResponse = { decisionReasonType, ...(texts || undefined) }
    return {
      ...failure(toolCallId, `Permission denied: ${decisionReason ?? message}`),
      _meta: { claudeCode: withoutUndefined({ toolName, parentToolUseId, toolResponse }) },
    }
  }

  /**
   * The order of the checks matters: a retracted call gets its own text whether or not it ran, and
   * a call that never ran isn't described as cancelled while waiting for a result.
   */
  unfinished(call: { toolCallId: string; ran: boolean; cancelled?: boolean; retracted?: boolean }): AcpSessionUpdate {
    const { toolCallId, ran, cancelled, retracted } = call
    if (retracted) {
      return failure(
        toolCallId,
        'Claude Code replaced the response that made this tool call, and stopped the call. If it had started, some of its effects may have happened.',
      )
    }
    if (!ran) return failure(toolCallId, 'Claude stopped this tool call before it ran.')
    if (cancelled) return failure(toolCallId, 'The turn was cancelled before this tool call returned a result.')
    return failure(toolCallId, 'Claude ended the turn without returning a result for this tool.')
  }

  progress(report: {
    toolCallId: string
    toolName?: string
    parentToolUseId?: string
    elapsedTimeSeconds: number
    subagentType?: string
    subagentRetry?: unknown
  }): AcpSessionUpdate {
    // What remains after the ids and names, such as the elapsed seconds, becomes the tool response
    // in the metadata.
    const { toolCallId, toolName, parentToolUseId, ...response } = report
    const claudeCode = withoutUndefined({ toolName, parentToolUseId, toolResponse: withoutUndefined(response) })
    return { sessionUpdate: 'tool_call_update', toolCallId, status: 'in_progress', _meta: { claudeCode } }
  }
}

const failure = (toolCallId: string, text: string) =>
  ({
    sessionUpdate: 'tool_call_update',
    toolCallId,
    status: 'failed',
    content: [textItem(text)],
  }) satisfies AcpSessionUpdate

/** The members of a response that tell of work which goes on after the call has returned. */
function keptOf(response: unknown): JsonRecord | undefined {
  const { agentId, backgroundTaskId, isAsync, status } = recordOf(response) ?? {}
  // Without an agent or background task id nothing is kept, even if a status is present.
  return agentId || backgroundTaskId ? withoutUndefined({ agentId, backgroundTaskId, isAsync, status }) : undefined
}
