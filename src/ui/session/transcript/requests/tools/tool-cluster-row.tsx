/*
 * Folds a group of tool calls into one collapsible line. The calls are split by the permission
 * bookkeeping: those with a pending request become cards below the line, and the others stay
 * inside it. While one of the others runs, the line shows its title with a spinner; otherwise it
 * shows a summary counted by kind of work. If every call is waiting, only the cards remain.
 */
import { Layers, ShieldAlert } from 'lucide-react'
import { useId } from 'react'
import type { ToolKind } from '#common/session/acp.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Tool, ToolContent, ToolTrigger } from '#ui/session/transcript/rows/elements/tool.tsx'
import type { RowProps } from '#ui/session/transcript/rows/entry-row.tsx'
import { useSectionOpenState } from '#ui/session/transcript/rows/section-open-state.tsx'
import { useTranscriptScope } from '#ui/session/transcript/rows/transcript-scope.ts'
import { titleSegment } from '#ui/session/transcript/search/segment-ids.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { isRunning } from '#ui/session/transcript/stream/tool-call-index.ts'
import type { PermissionBookkeeping } from '../permissions/bookkeeping.ts'
import { PermissionCard } from '../permissions/permission-card.tsx'
import { ClusterCallList } from './cluster-call-list.tsx'
import rowStyles from './tool-call-row.module.css'
import styles from './tool-cluster-row.module.css'
import { ToolTitle } from './tool-title.tsx'

/** Shows several tool calls in one line, with their waiting requests below it. */
export function ToolClusterRow({ entry: { id, calls } }: RowProps<'tool_cluster'>) {
  const t = useTranslation()
  // Ties the badge to the trigger as its description. The reference is set only when a call is
  // waiting, because the badge doesn't exist otherwise.
  const badgeId = useId()
  const { permissions, onQuote } = useTranscriptScope()
  const [isOpen, setOpen] = useSectionOpenState(id, {
    inner: calls.flatMap((call) => [call.id, titleSegment(call.id)]),
  })
  const waiting = calls.filter(({ toolCallId }) => permissions.pendingByToolCallId.has(toolCallId))
  const others = calls.filter((call) => !waiting.includes(call))
  // The latest running call gives the line its title. Waiting calls are already taken out, so they
  // can't put the spinner on the line.
  const current = others.findLast(({ status }) => isRunning(status))

  return (
    <div className={styles.cluster}>
      {others.length > 0 && (
        <Tool open={isOpen} onOpenChange={setOpen} className={rowStyles.row}>
          <ToolTrigger className={rowStyles.trigger} aria-describedby={waiting.length > 0 ? badgeId : undefined}>
            {current ? (
              <Spinner className={rowStyles.icon} />
            ) : (
              <Layers aria-hidden className={iconClass(undefined, rowStyles.icon)} />
            )}
            <span data-chat-search-skip className={rowStyles.title}>
              {current ? <ToolTitle title={current.title} /> : summarize(t, others, permissions)}
            </span>
            {waiting.length > 0 && <ClusterApprovalBadge id={badgeId} count={waiting.length} />}
          </ToolTrigger>
          <ToolContent>
            <ClusterCallList calls={calls} shown={new Set(others.map((call) => call.id))} framed onQuote={onQuote} />
          </ToolContent>
        </Tool>
      )}
      {waiting.map((call) => {
        // Can't be undefined, since waiting holds only calls whose toolCallId this same map has.
        const request = permissions.pendingByToolCallId.get(call.toolCallId)!
        return <PermissionCard key={request.requestId} request={request} call={call} />
      })}
    </div>
  )
}

/**
 * Tells how many of a cluster's calls wait for approval. The id is required so that another
 * element can refer to the badge.
 */
export function ClusterApprovalBadge({ count, id }: { count: number; id: string }) {
  const t = useTranslation()
  return (
    <span id={id} data-chat-search-skip className={styles.badge}>
      <ShieldAlert aria-hidden className={iconClass('sm')} />
      {t('chat.toolCluster.needsApproval', { count })}
    </span>
  )
}

/**
 * Maps a kind to the last part of its message key, so each value needs a matching chat.toolCluster
 * message. Kinds without an entry, such as think, are counted together as used.
 */
const deeds = {
  read: 'read',
  search: 'searched',
  execute: 'ran',
  edit: 'edited',
  delete: 'deleted',
  move: 'moved',
  fetch: 'fetched',
} as const satisfies Partial<Record<ToolKind, string>>

/** Summarizes the calls as "Read 3 files, ran 2 commands, 1 failed", in the order in which the kinds first appear. */
function summarize(
  t: Translator,
  calls: readonly ToolCallEntry[],
  { deniedByToolCallId }: PermissionBookkeeping,
): string {
  // Denied calls are left out of the counts by kind and get a part of their own at the end.
  const done = calls.filter(({ toolCallId }) => !deniedByToolCallId.has(toolCallId))
  const counts = Map.groupBy(done, ({ kind }) => (kind && kind in deeds ? deeds[kind as keyof typeof deeds] : 'used'))
  const parts = [...counts].map(([deed, { length: count }]) => t(`chat.toolCluster.${deed}`, { count }))
  // A failed call is counted twice on purpose of the wording: under its kind and as failed. Of
  // three reads with one failed and one denied, the parts are read 2, failed 1 and denied 1.
  const failed = done.filter(({ status }) => status === 'failed').length
  const denied = calls.length - done.length
  if (failed > 0) parts.push(t('chat.toolCluster.failed', { count: failed }))
  if (denied > 0) parts.push(t('chat.toolCluster.denied', { count: denied }))
  const text = parts.join(', ')
  // The parts are joined first, so only the start of the whole line is capitalized, by the rules
  // of the translator's locale.
  return text.charAt(0).toLocaleUpperCase(t.locale) + text.slice(1)
}
