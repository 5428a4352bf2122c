/*
 * Flattens one update of a tool call into optional fields, taken from its standard members and
 * from the metadata that agents attach. Nothing is remembered between updates: each result tells
 * only what its own update said, and joining it to the earlier ones is left to the caller.
 */
import { parsePublishAction } from '#common/agents/artifact-input.ts'
import { readArtifactCall } from '#common/agents/artifact-result.ts'
import { parentToolCallOf, readToolCallMeta } from '#common/agents/tool-call-meta.ts'
import { finiteNumberOf, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { ToolCallStatus, ToolCallUpdate } from '#common/session/acp.ts'
import type { ArtifactCall, ToolCallFacts } from '../entries.ts'

/** The fields of a tool call's update. Those that it doesn't mention are undefined. */
export interface ToolCallFields extends Omit<ToolCallFacts, 'terminalOutput' | 'artifact'> {
  title?: string
  status?: ToolCallStatus
  /** The terminal output since the last update. */
  outputChunk?: string
  /**
   * One update's share of an artifact call, such as the input without the result.
   */
  artifactBeat?: Pick<ArtifactCall, 'toolName'> & Partial<ArtifactCall>
}

/**
 * Without `defaultStatus`, an update that names no status leaves it undefined.
 */
export function toolCallFields(update: ToolCallUpdate, defaultStatus?: ToolCallStatus): ToolCallFields {
  const meta = recordOf(update._meta)
  const own = readToolCallMeta(meta)
  const claude = recordOf(meta?.claudeCode)
  const response = recordOf(claude?.toolResponse)
  return {
    toolCallId: update.toolCallId,
    title: update.title ?? undefined,
    status: update.status ?? defaultStatus,
    name: update.name ?? textOf(claude?.toolName),
    kind: update.kind ?? undefined,
    rawInput: update.rawInput,
    rawOutput: update.rawOutput,
    content: listOf(update.content),
    locations: listOf(update.locations),
    outputChunk: outputChunkOf(meta),
    exitCode: finiteNumberOf(recordOf(meta?.terminal_exit)?.exit_code),
    outputTooLargeBytes: sizeOf(recordOf(meta?.output_too_large)?.bytes),
    isSubagent: own?.subagent || claude?.subagent === true || undefined,
    parentToolCallId: parentToolCallOf(meta),
    interrupted: own?.interrupted || claude?.subagentStopped === true || undefined,
    backgroundTaskId: textOf(response?.backgroundTaskId),
    subagentAddressable: own?.addressable,
    subagentStandard: own?.standard,
    subagentCancellable: own?.cancellable,
    subagentFailure: own?.failure,
    monitorTaskId: textOf(response?.taskId),
    workspaceTool: workspaceToolOf([update.name, claude?.toolName, update.title]),
    artifactBeat: artifactBeatOf(update),
  }
}

/**
 * An empty list stays an empty list, while null counts as not mentioned.
 */
const listOf = <Item>(list: Item[] | null | undefined) => (Array.isArray(list) ? list : undefined)

/**
 * The delta wins if both are present; the other member is read only when there is no delta record.
 */
function outputChunkOf(meta: JsonRecord | undefined): string | undefined {
  const output = recordOf(meta?.terminal_output_delta) ?? recordOf(meta?.terminal_output)
  return textOf(output?.data)
}

/**
 * Text isn't converted: 7 passes, while `'7'`, 1.5 and 0 give undefined.
 */
const sizeOf = (bytes: unknown) => (Number.isSafeInteger(bytes) && Number(bytes) > 0 ? Number(bytes) : undefined)

/**
 * Matches the names under which agents call Orvane's own tools: `mcp__orvane__task_list`, `orvane.task_list` or
 * `orvane/task_list`.
 */
const workspaceToolName = /^(?:tool: )?(?:mcp__)?orvane(?:__|[./])(\w+)$/i

/**
 * The first name that matches wins, so the title counts only when neither tool name does:
 * `mcp__orvane__task_list` gives `task_list`.
 */
function workspaceToolOf(names: unknown[]): string | undefined {
  return names.map((name) => workspaceToolName.exec(textOf(name) ?? '')?.[1]).find(Boolean)
}

/**
 * Without raw input the `input` key is left out altogether, since an undefined one would overwrite
 * an earlier input when the parts are spread together.
 */
function artifactBeatOf({ _meta, rawInput }: ToolCallUpdate): ToolCallFields['artifactBeat'] {
  const call = readArtifactCall(_meta)
  return call && { ...call, ...(rawInput !== undefined && { input: parsePublishAction(rawInput) }) }
}
