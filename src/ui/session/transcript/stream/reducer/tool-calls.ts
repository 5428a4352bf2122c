import { readSubagentThreadLink, readToolCallMeta } from '#common/agents/tool-call-meta.ts'
import type { ToolCallUpdate } from '#common/session/acp.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ToolCallEntry } from '../entries.ts'
import type { SessionStreamState } from '../stream-state.ts'
import { isRunning } from '../tool-call-index.ts'
import type { RowStart, StreamEdit } from './stream-edit.ts'
import { toolCallFields, type ToolCallFields } from './tool-call-facts.ts'

/** Applies an update of a tool call. The first one adds a row, and later ones change it. */
export function applyToolCall(edit: StreamEdit, update: ToolCallUpdate, before: ToolCallEntry | undefined): void {
  const asked = before ? undefined : findAskedCall(edit, update)
  // The call began in a part of the history that isn't loaded, and an update without a title doesn't say what it is.
  if (!before && !asked && edit.state.baseSeq && !isUsableTitle(update.title ?? undefined)) return
  const subagent = codexSubagentPatch(edit.state, update, before)
  if (subagent) edit.set({ codexSubagentThreads: subagent.codexThreads })
  const fields = { ...toolCallFields(update), ...subagent?.patch }
  const entry = before
    ? mergeToolCallUpdate(before, fields, edit.record.at)
    : createToolCallEntry(edit.startRow(`tool-${update.toolCallId}`), {
        ...(asked && toolCallFields(asked)),
        ...withoutUndefined(fields),
      })

  if (before) edit.replaceToolCall(entry)
  else if (edit.state.streamingPreview && entry.parentToolCallId === undefined) {
    edit.set({ deferredToolCalls: [...edit.state.deferredToolCalls, entry] })
  } else edit.addRow(entry)

  if (before) settleStandardSubagentChildren(edit, before)
}

/** The permission request for a tool call, because some agents describe the call only there. */
function findAskedCall({ rows }: StreamEdit, update: ToolCallUpdate): ToolCallUpdate | undefined {
  if (isUsableTitle(update.title ?? undefined)) return undefined
  const { toolCallId } = update
  const request = rows.findLast((row) => row.type === 'permission_request' && row.toolCall.toolCallId === toolCallId)
  return request?.type === 'permission_request' ? request.toolCall : undefined
}

export function createToolCallEntry(row: RowStart, fields: ToolCallFields): ToolCallEntry {
  const { title, status = 'in_progress', outputChunk, artifactBeat, ...facts } = fields
  return {
    type: 'tool_call',
    ...row,
    ...withoutUndefined(facts),
    title: isUsableTitle(title) ? title : titleOfKind(fields.kind),
    status,
    ...(outputChunk !== undefined && { terminalOutput: outputChunk }),
    ...(artifactBeat && { artifact: { ...noArtifact, ...artifactBeat } }),
    ...(!isRunning(status) && { completedAt: row.timestamp }),
  }
}

export function mergeToolCallUpdate(entry: ToolCallEntry, fields: ToolCallFields, at: string | null): ToolCallEntry {
  const { title, status, outputChunk, artifactBeat, interrupted, ...facts } = fields
  const next: ToolCallEntry = { ...entry, ...withoutUndefined(facts) }
  if (isUsableTitle(title)) next.title = title
  if (outputChunk !== undefined) next.terminalOutput = (entry.terminalOutput ?? '') + outputChunk
  if (artifactBeat) next.artifact = { ...(entry.artifact ?? noArtifact), ...artifactBeat }
  if (status) {
    next.status = status
    if (isRunning(status)) delete next.completedAt
    else if (isRunning(entry.status) || entry.settledSynthetically) next.completedAt = at ?? undefined
    // The agent knows better what became of a call that the transcript had settled for it.
    if (entry.settledSynthetically) {
      delete next.settledSynthetically
      delete next.interrupted
    }
  }
  if (interrupted !== undefined) next.interrupted = interrupted
  return next
}

const noArtifact = { input: { action: 'publish' }, result: null } as const

const isUsableTitle = (title: string | undefined): title is string => title !== undefined && title.trim() !== ''

function titleOfKind(kind: string = 'other'): string {
  const words = kind === 'other' ? 'tool' : kind.replaceAll('_', ' ')
  return words[0]!.toUpperCase() + words.slice(1)
}

/**
 * Keeps the call open that has started a subagent with a conversation of its own. The call itself ends at once, but
 * stands for the subagent until that has ended.
 */
export function codexSubagentPatch(
  { codexSubagentThreads: codexThreads }: SessionStreamState,
  update: ToolCallUpdate,
  call: ToolCallEntry | undefined,
): { patch: Partial<ToolCallFields>; codexThreads: ReadonlyMap<string, string> } | null {
  const { toolCallId, _meta } = update
  const thread = readSubagentThreadLink(update)
  const own = readToolCallMeta(_meta)
  if (!thread) {
    const goesOn = call && isRunning(call.status) && codexThreads.values().some((id) => id === toolCallId)
    return goesOn && !own?.standard ? { patch: { status: 'in_progress' }, codexThreads } : null
  }
  const { threadId, path, ended } = thread
  const owner = codexThreads.get(threadId)
  if (owner !== undefined && owner !== toolCallId) return null
  return {
    patch: {
      isSubagent: true,
      title: path.split('/').findLast(Boolean) ?? path,
      ...(own?.addressable && { subagentAddressable: true as const }),
      ...(!ended && { status: 'in_progress' as const }),
    },
    codexThreads: owner === undefined ? new Map(codexThreads).set(threadId, toolCallId) : codexThreads,
  }
}

/** Ends the open tool calls of a subagent that has ended. */
export function settleStandardSubagentChildren(edit: StreamEdit, before: ToolCallEntry): void {
  const parent = edit.findToolCall(before.toolCallId)
  if (!parent?.subagentStandard || !isRunning(before.status) || isRunning(parent.status)) return
  const status = parent.status === 'completed' ? 'completed' : 'failed'
  for (const { place, call } of edit.openCalls()) {
    const isChild = call.parentToolCallId === parent.toolCallId && !call.subagentStandard
    if (isChild) edit.setRow(place, settled(call, status, edit.record.at))
  }
}

export function settled(call: ToolCallEntry, status: 'completed' | 'failed', at: string | null): ToolCallEntry {
  return { ...call, status, completedAt: at ?? undefined, settledSynthetically: true }
}
