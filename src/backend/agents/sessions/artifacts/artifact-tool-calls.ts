/*
 * Folds the updates of a transcript into one record per tool call, keyed by its id. Later updates
 * fill in what earlier ones lacked, with the agent's raw data parsed on the way.
 */
import { parsePublishAction, type PublishAction } from '#common/agents/artifact-input.ts'
import { readArtifactCall, type ArtifactResult } from '#common/agents/artifact-result.ts'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import { isToolUpdate } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** What a tool call says of pages that the agent publishes. */
export interface ArtifactToolCall {
  toolCallId: string
  isArtifact: boolean
  rawInput?: JsonRecord
  input: PublishAction
  result: ArtifactResult | null
}

/** Every tool call of a transcript, in the order in which they began. */
export function artifactToolCalls({ updates }: { updates: readonly { update: SessionUpdate }[] }): ArtifactToolCall[] {
  const calls = new Map<string, ArtifactToolCall>()
  for (const { update: entry } of updates) {
    if (entry.type !== 'session_update') continue
    const { update } = entry
    if (!isToolUpdate(update)) continue
    const { toolCallId, rawInput, _meta } = update
    // The parsed form of undefined holds the place until real input arrives, so `input` is set
    // even for a call that never sends any.
    const call = calls.get(toolCallId) ?? {
      toolCallId,
      isArtifact: false,
      input: parsePublishAction(undefined),
      result: null,
    }
    // Setting a known key again keeps its place in a Map, so the calls stay in order of first
    // appearance.
    calls.set(toolCallId, call)
    const artifact = readArtifactCall(_meta)
    if (artifact?.toolName === 'Artifact') call.isArtifact = true
    if (artifact?.result) call.result = artifact.result
    // An empty object must not replace input that an earlier update brought.
    if (isRecord(rawInput) && Object.keys(rawInput).length > 0) {
      call.rawInput = rawInput
      call.input = parsePublishAction(rawInput)
    }
  }
  return [...calls.values()]
}
