/*
 * Draws a subagent as a collapsible line with its steps inside and its unanswered permission
 * requests below. Everything comes from the transcript scope, looked up by the call's toolCallId:
 * the child entries give the steps, and a recursive walk through nested subagents gathers the
 * requests. The cards stand outside the collapsible part, so closing the row doesn't hide a
 * question. Each request is then matched to the tool call it asks about.
 */
import { Bot } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Tool, ToolContent, ToolTrigger } from '#ui/session/transcript/rows/elements/tool.tsx'
import {
  countSubagentSteps,
  subagentPrompt,
  subagentStatus,
  subagentType,
} from '#ui/session/transcript/rows/entries/subagent-threads.ts'
import { EntryRow } from '#ui/session/transcript/rows/entry-row.tsx'
import { useSectionOpenState } from '#ui/session/transcript/rows/section-open-state.tsx'
import { useTranscriptScope, type TranscriptScope } from '#ui/session/transcript/rows/transcript-scope.ts'
import { titleSegment } from '#ui/session/transcript/search/segment-ids.ts'
import type { PermissionRequestEntry, ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { PermissionCard } from '../permissions/permission-card.tsx'
import { CollapsibleSection } from './collapsible-section.tsx'
import { SubagentDetails } from './subagent-details.tsx'
import styles from './subagent-row.module.css'
import rowStyles from './tool-call-row.module.css'
import { ToolTitle } from './tool-title.tsx'

/** The row of a subagent: one line, which opens its whole conversation. Its waiting requests are always visible. */
export function SubagentRow({ call }: { call: ToolCallEntry }) {
  const t = useTranslation()
  const scope = useTranscriptScope()
  const [isOpen, setOpen] = useSectionOpenState(call.id)
  const status = subagentStatus(call)
  // Permission requests are taken out because they are drawn as cards below the row. Left in, they
  // would also count as steps and could open an otherwise empty steps section.
  const steps = (scope.subagentChildren.get(call.toolCallId) ?? []).filter(({ type }) => type !== 'permission_request')
  // Used for the count in the line only. Whether the steps section appears depends on the entries
  // in steps, not on this number.
  const stepCount = countSubagentSteps(call.toolCallId, steps, scope.subagentSteps)
  const requests = openRequestsInside(scope, call.toolCallId)
  // Shown beside the title only when it differs from it, so the same words don't stand there
  // twice.
  const type = subagentType(call)

  return (
    <div className={styles.subagent}>
      <Tool open={isOpen} onOpenChange={setOpen} data-call-state={status}>
        <ToolTrigger>
          {status === 'running' ? (
            <Spinner className={styles.icon} />
          ) : (
            <Bot aria-hidden className={iconClass(undefined, styles.icon)} />
          )}
          <span data-chat-search-segment={titleSegment(call.id)} className={rowStyles.words}>
            <span className={styles.title}>
              <ToolTitle title={call.title} />
            </span>
            {type && type !== call.title && <span className={styles.quiet}>{type}</span>}
          </span>
          {stepCount > 0 && (
            <span data-chat-search-skip className={styles.count}>
              {t('chat.subagent.stepCount', { count: stepCount })}
            </span>
          )}
          {status === 'failed' && (
            <span data-chat-search-skip className={styles.failed}>
              {t('aiElements.tool.status.failed')}
            </span>
          )}
        </ToolTrigger>
        <ToolContent>
          <SubagentDetails call={call} status={status} prompt={subagentPrompt(call)} hasSteps={steps.length > 0}>
            {steps.length > 0 && (
              <CollapsibleSection label={t('chat.subagent.steps')}>
                {steps.map((step) => (
                  <EntryRow key={step.id} entry={step} nested />
                ))}
              </CollapsibleSection>
            )}
          </SubagentDetails>
        </ToolContent>
      </Tool>
      {requests.map((request) => (
        <PermissionCard key={request.id} request={request} call={findCall(scope, request)} />
      ))}
    </div>
  )
}

/** The waiting requests of a subagent and of its own subagents. */
function openRequestsInside(
  scope: TranscriptScope,
  toolCallId: string,
  seen = new Set<string>(),
): PermissionRequestEntry[] {
  // The set is shared by the whole walk, so a parent met twice yields nothing the second time.
  // This ends the recursion even if the parent links form a loop, and keeps requests from being
  // listed twice.
  if (seen.has(toolCallId)) return []
  seen.add(toolCallId)
  const children = scope.subagentChildren.get(toolCallId) ?? []
  // Requests come from two places, the bookkeeping by parent and the child entries. The set drops
  // an entry found in both, which works by object identity.
  const requests = new Set([
    ...(scope.permissions.subagentPermissionsByParent.get(toolCallId) ?? []),
    ...children.filter((entry) => entry.type === 'permission_request'),
  ])
  const subagents = children.filter((entry) => entry.type === 'tool_call' && entry.isSubagent) as ToolCallEntry[]
  // A subagent's own requests come before those of its children. With request 1 here and request 2
  // in a nested subagent, the result is 1, 2; if 1 is resolved, only 2 remains.
  return [
    ...[...requests].filter(({ resolved }) => !resolved),
    ...subagents.flatMap((child) => openRequestsInside(scope, child.toolCallId, seen)),
  ]
}

/**
 * Searches the children of every parent, not just this row's, since the request may come from a
 * subagent further down. Gives undefined when no child entry has the request's toolCallId.
 */
function findCall(
  { subagentChildren }: TranscriptScope,
  { toolCall }: PermissionRequestEntry,
): ToolCallEntry | undefined {
  for (const entries of subagentChildren.values()) {
    const call = entries.find((entry) => entry.type === 'tool_call' && entry.toolCallId === toolCall.toolCallId)
    if (call) return call as ToolCallEntry
  }
  return undefined
}
