/*
 * Chooses the component that draws a tool call. A pending permission request comes before
 * everything else, then the presentation kind decides between plan, subagent, artifact and the
 * ordinary row.
 */
import { toolCallPresentationKind } from '#ui/session/transcript/rows/entries/presentation-kind.ts'
import type { RowProps } from '#ui/session/transcript/rows/entry-row.tsx'
import { useTranscriptScope } from '#ui/session/transcript/rows/transcript-scope.ts'
import { ArtifactToolRow } from '../artifacts/artifact-rows.tsx'
import { PermissionCard } from '../permissions/permission-card.tsx'
import { PlanToolCallRow } from './plan-tool-call-row.tsx'
import { SubagentRow } from './subagent-row.tsx'
import { ToolCallRow } from './tool-call-row.tsx'

/** The row of a tool call, in the form for its kind. While the call waits for an answer, the row shows the question. */
export function ToolCallEntryRow({ entry, nested }: RowProps<'tool_call'>) {
  const { permissions } = useTranscriptScope()
  const request = permissions.pendingByToolCallId.get(entry.toolCallId)
  // Keyed by the request, so a second request for the same call mounts a new card instead of
  // inheriting the state of the first.
  if (request) return <PermissionCard key={request.requestId} request={request} call={entry} />
  switch (toolCallPresentationKind(entry)) {
    case 'plan':
      return <PlanToolCallRow call={entry} />
    case 'subagent':
      return <SubagentRow call={entry} />
    case 'artifact':
      return <ArtifactToolRow call={entry} />
    default:
      // A call that carries an artifact gets the artifact row even if its presentation kind didn't
      // say so.
      return entry.artifact ? <ArtifactToolRow call={entry} /> : <ToolCallRow call={entry} nested={nested ?? false} />
  }
}
