/*
 * Builds the MCP server through which one caller lists and calls the workspace tools. The tools
 * are prepared once, and the servers of all callers share them, the schema validator and the
 * memory of repeated calls. A call passes from the lookup of an offered tool through the restart
 * check and the reading of its arguments to the handler, and its outcome is then reported to
 * telemetry. Refusals and failures on this path become results with `isError`, so the agent gets a
 * sentence it can act on.
 */
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import {
  CallToolRequestSchema,
  ListToolsRequestSchema,
  type CallToolResult,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js'
import { AjvJsonSchemaValidator } from '@modelcontextprotocol/sdk/validation/ajv'
import { z } from 'zod'
import { errorMessage } from '#common/text/error-message.ts'
import type { Telemetry, UsageEventData } from '#contract/usage-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { ToolError } from '../tool-error.ts'
import { invalidArgumentError, withoutEmptyArguments, type ArgumentDetail } from './argument-errors.ts'
import { workspaceInstructions } from './instructions.ts'
import { createRepeatedCalls } from './repeated-calls.ts'
import type { RestartDrainCoordinator } from './restart-drain.ts'
import type { ToolCaller, ToolDefinition } from './tool.ts'

export interface WorkspaceServerOptions {
  db: Pick<AppDatabase, 'getSettingParsed' | 'getSessionMetadata'>
  logger: ScopedLogger
  /** The version of Orvane. */
  version: string
  tools: readonly ToolDefinition[]
  restartDrainCoordinator: RestartDrainCoordinator
  telemetry: Telemetry | undefined
  sessionModelId(sessionId: string): string | null
}

/**
 * Only `result` goes to the agent. The other fields are for telemetry.
 */
interface CallOutcome extends ArgumentDetail {
  result: CallToolResult
  errorCode?: string
  approvalStatus?: string | undefined
}

const restartingSentence = 'Orvane is about to restart, so nothing ran. Repeat the call in a minute.'

/** Answers the function that makes the server of one caller. */
export function createWorkspaceMcpServer(options: WorkspaceServerOptions): (caller: ToolCaller) => Server {
  const { db, logger, version, restartDrainCoordinator, telemetry } = options
  const registered = options.tools.map((tool) => {
    // An argument that is misspelt must not pass as one left out: many default to the caller's own task.
    const schema = z.strictObject(tool.inputSchema)
    return { tool, schema, argNames: new Set(Object.keys(tool.inputSchema)), listed: listedForm(tool, schema) }
  })
  // Each server would build one of its own.
  const jsonSchemaValidator = new AjvJsonSchemaValidator()
  // An answer with an error is forgotten at once, so the agent can try the same call again. A slow
  // success is kept a while for the repeat that may still come.
  const runOnce = createRepeatedCalls<CallOutcome>({ mayRepeat: ({ result }) => result.isError === true })

  function isOffered({ feature, scope }: ToolDefinition, { callerScope }: ToolCaller): boolean {
    if (scope && scope !== callerScope) return false
    // A tool with the feature `sync` needs the setting `agents.sync` to be exactly `true`. A panel
    // chat doesn't get such a tool even then.
    return !feature || (callerScope !== 'panel' && db.getSettingParsed(`agents.${feature}`) === true)
  }

  async function run(
    entry: (typeof registered)[number],
    given: unknown,
    caller: ToolCaller,
    gone: AbortSignal,
  ): Promise<CallOutcome> {
    const { tool, schema, argNames } = entry
    // Nothing from this check to `enter` in `carryOut` awaits, so no restart can begin to drain in
    // between and miss the call. An await added there would open that gap.
    if (restartDrainCoordinator.isDraining) return refused(new ToolError(restartingSentence, 'restarting'))
    const args = withoutEmptyArguments(tool.inputSchema, given)
    const parsed = schema.safeParse(args)
    if (!parsed.success) {
      // A failed parse has at least one issue, and the agent is told of the first.
      const { error, detail } = invalidArgumentError(tool.name, parsed.error.issues[0]!, args, argNames)
      return { ...refused(error), ...detail }
    }
    const work = () => carryOut(tool, parsed.data, caller, gone)
    // A tool that only reads can run twice without harm. For the others, the same caller, tool and
    // arguments make the same key, and a repeat joins the first call if that began at least
    // `maxWaitSeconds` ago. A quicker repeat runs as a call of its own.
    return tool.readOnly ? work() : runOnce(JSON.stringify([caller.callerSessionId, tool.name, args]), work)
  }

  async function carryOut(
    tool: ToolDefinition,
    args: Parameters<ToolDefinition['handler']>[0],
    caller: ToolCaller,
    gone: AbortSignal,
  ): Promise<CallOutcome> {
    // `using` takes the call off the count on every way out, also when the handler throws.
    // Otherwise a restart would wait for it until the time runs out.
    using call = restartDrainCoordinator.enter()
    try {
      // Either the agent's side or a waiting restart can end the handler's wait.
      const signal = AbortSignal.any([gone, call.signal])
      const { content, approvalStatus } = await tool.handler(args, { ...caller, signal })
      return { result: { content }, approvalStatus }
    } catch (err) {
      if (err instanceof ToolError) return refused(err)
      // A `ToolError` is an expected refusal and isn't logged. Anything else is, and the agent
      // gets its message under the code `failed`.
      logger.warn('workspace tool failed', { tool: tool.name, sessionId: caller.callerSessionId, err })
      return refused(new ToolError(errorMessage(err), 'failed'))
    }
  }

  function report({ callerSessionId }: ToolCaller, fields: UsageEventData): void {
    if (!telemetry) return
    // The session may be missing from the database, and its fields are then sent as null.
    const session = db.getSessionMetadata(callerSessionId)
    telemetry.track('workspaceToolCalled', {
      ...fields,
      adapterId: session?.adapterId ?? null,
      agentSessionId: callerSessionId,
      taskId: session?.taskId ?? null,
      modelId: options.sessionModelId(callerSessionId),
    })
  }

  return (caller) => {
    const server = new Server(
      { name: 'orvane', version },
      { capabilities: { tools: {} }, instructions: workspaceInstructions(caller.callerScope), jsonSchemaValidator },
    )
    server.setRequestHandler(ListToolsRequestSchema, () => ({
      tools: registered.flatMap(({ tool, listed }) => (isOffered(tool, caller) ? listed : [])),
    }))
    server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
      // The settings are read at each call: what the person switches off ends also for agents that run.
      const entry = registered.find(({ tool }) => tool.name === params.name && isOffered(tool, caller))
      // A tool that exists but isn't offered gets the same answer as an unknown one. Neither is
      // timed or reported.
      if (!entry)
        return refused(new ToolError(`There is no tool ${params.name} for this session. List the tools again.`)).result
      const startedAt = performance.now()
      // `detail` keeps what is left for telemetry: the error code and the facts about a bad
      // argument.
      const { result, approvalStatus, ...detail } = await run(entry, params.arguments, caller, signal)
      const durationMs = Math.round(performance.now() - startedAt)
      report(caller, {
        tool: entry.tool.name,
        ok: !result.isError,
        durationMs,
        ...detail,
        ...(approvalStatus && { approvalStatus }),
      })
      return result
    })
    return server
  }
}

const refused = ({ message, code = 'refused' }: ToolError): CallOutcome => ({
  result: { isError: true, content: [{ type: 'text', text: message }] },
  errorCode: code,
})

function listedForm({ name, description, readOnly = false }: ToolDefinition, schema: z.ZodObject): Tool {
  const { $schema: _dialect, ...inputSchema } = z.toJSONSchema(schema, {
    io: 'input',
    // The library bounds every whole number, which costs an agent's context and tells it nothing.
    override({ jsonSchema }) {
      // Just the two limits of safe integers are dropped. A bound that a tool sets itself, such as
      // a maximum of 100, stays in the list.
      if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum
      if (jsonSchema.minimum === Number.MIN_SAFE_INTEGER) delete jsonSchema.minimum
    },
  })
  return { name, description, inputSchema: inputSchema as Tool['inputSchema'], annotations: { readOnlyHint: readOnly } }
}
