/*
 * Draws a tool call as one line with icon, headline, change counts and outcome, and opens its
 * details below. The call and the permission bookkeeping are first reduced to a single state,
 * which picks the spinner or icon, the outcome text and the form of the opened part. The session's
 * worktree path serves as the base for the headline, the paths and the file to open. If there is
 * such a file and the transcript can open files, a button is placed next to the row.
 */
import { ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'
import { baseName } from '#common/text/base-name.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { CollapsibleContent } from '#ui/components/primitives/collapsible/collapsible.tsx'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { listDiffItems } from '#ui/work/files/diff-items.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTranscriptFiles } from '#ui/session/transcript/rows/content/files/transcript-files.tsx'
import { Tool, ToolContent, ToolTrigger } from '#ui/session/transcript/rows/elements/tool.tsx'
import { useSectionOpenState } from '#ui/session/transcript/rows/section-open-state.tsx'
import { useTranscriptScope } from '#ui/session/transcript/rows/transcript-scope.ts'
import { titleSegment } from '#ui/session/transcript/search/segment-ids.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { isRunning } from '#ui/session/transcript/stream/tool-call-index.ts'
import type { PermissionBookkeeping } from '../permissions/bookkeeping.ts'
import { shortenPath } from '#common/text/shorten-path.ts'
import { useSessionFacts } from '../session-record.ts'
import { headlineOf, openTargetOf } from './call-headline.ts'
import { listChanges, namesFile } from './diff/file-change.ts'
import { DiffStats, FileDiff } from './diff/file-diff.tsx'
import { ToolCallDetails } from './tool-call-details.tsx'
import styles from './tool-call-row.module.css'
import { ToolIcon } from './tool-icon.tsx'
import { ToolTitle } from './tool-title.tsx'

interface ToolCallRowProps {
  call: ToolCallEntry
  /** The row stands inside a cluster or a subagent. */
  nested?: boolean
}

/** One line for a tool call, which opens its input and output. */
export function ToolCallRow({ call, nested = false }: ToolCallRowProps) {
  const t = useTranslation()
  const { permissions } = useTranscriptScope()
  const [isOpen, setOpen, segment] = useSectionOpenState(call.id)
  const folder = useSessionFacts(call.sessionId, ({ worktreePath }) => worktreePath)
  const files = useTranscriptFiles()
  const { title, detail } = headlineOf(call, folder)
  const state = callState(call, permissions)
  const changes = listChanges(call.content)
  // Splitting off the first change lets the row test for exactly one: change is set and others is
  // empty.
  const [change, ...others] = changes
  // Adds up one count over all changes. Two changes with 3 and 2 added lines and 1 and 0 removed
  // lines show as 5 added and 1 removed.
  const sum = (count: 'added' | 'removed') => changes.reduce((total, each) => total + each[count], 0)

  // Exactly one change in a call that hasn't failed opens straight to its framed diff, without the
  // path if the title already names the file. With no change, with several, or after a failure,
  // ToolCallDetails takes over, because it can also show the input, more diffs and the error
  // output.
  const row = (
    <Tool
      open={isOpen}
      onOpenChange={setOpen}
      data-tool={`tool-${call.title}`}
      data-call-state={state}
      className={mergeClassNames(styles.row, nested && styles.nested)}
    >
      <ToolTrigger className={styles.trigger}>
        {state === 'running' ? (
          <Spinner className={styles.icon} />
        ) : (
          <ToolIcon kind={call.kind} className={styles.icon} />
        )}
        <span data-chat-search-segment={titleSegment(call.id)} className={styles.words}>
          <span className={styles.title}>
            <ToolTitle title={title} />
          </span>
          {detail && <span className={styles.detail}>{detail}</span>}
        </span>
        {changes.length > 0 && <DiffStats added={sum('added')} removed={sum('removed')} />}
        <CallOutcome call={call} state={state} />
      </ToolTrigger>
      {change && others.length === 0 && state !== 'failed' ? (
        <CollapsibleContent {...segment}>
          <FileDiff
            framed
            sectionId={call.id}
            change={change}
            startLine={listDiffItems(call.content, call.locations)[0]?.startLine}
            path={namesFile(title, change.path) ? undefined : shortenPath(change.path, folder)}
          />
        </CollapsibleContent>
      ) : (
        <ToolContent {...segment}>
          <ToolCallDetails call={call} />
        </ToolContent>
      )}
    </Tool>
  )
  // The button is a sibling of the row rather than part of its trigger, so a click on it opens the
  // file without toggling the details. Without a target or an opener, the row stands alone.
  const target = openTargetOf(call, folder)
  return target && files ? (
    <div className={styles.withButton}>
      {row}
      <IconButton
        size="xs"
        label={t('chat.tool.openFile', { file: baseName(target.path) })}
        data-chat-search-skip
        className={styles.open}
        onClick={(click) => void files.openFile(target, click)}
      >
        <ExternalLink aria-hidden />
      </IconButton>
    </div>
  ) : (
    row
  )
}

/**
 * What the row shows, which is more than the call's own status: waiting and denied come from the
 * permission bookkeeping, and interrupted from a separate flag.
 */
type CallState = 'waiting' | 'running' | 'completed' | 'failed' | 'denied' | 'interrupted'

/**
 * The first match wins, so the order matters. A denied call whose status is failed still reads as
 * denied, and a call that waits for an answer reads as waiting even if its status counts as
 * running.
 */
function callState(call: ToolCallEntry, permissions: PermissionBookkeeping): CallState {
  const { toolCallId, parentToolCallId = '', status, interrupted } = call
  if (permissions.deniedByToolCallId.has(toolCallId)) return 'denied'
  // Requests made within a subagent are filed under the parent's id, so this call's own one has to
  // be found among them by toolCallId.
  const asked = permissions.subagentPermissionsByParent.get(parentToolCallId)
  if (asked?.some(({ toolCall, resolved }) => toolCall.toolCallId === toolCallId && !resolved)) return 'waiting'
  if (isRunning(status)) return 'running'
  // Tested after the running check, so the flag has no effect while the status still counts as
  // running.
  if (interrupted) return 'interrupted'
  // Every remaining status but failed is taken as completed.
  return status === 'failed' ? 'failed' : 'completed'
}

/**
 * The record type demands a text for each state, so a new member of CallState doesn't compile
 * until it has one here.
 */
const stateTexts: Record<CallState, PlainMessageKey> = {
  waiting: 'aiElements.tool.status.needsApproval',
  running: 'aiElements.tool.status.running',
  completed: 'aiElements.tool.status.completed',
  failed: 'aiElements.tool.status.failed',
  denied: 'aiElements.tool.status.denied',
  interrupted: 'chat.tool.interrupted',
}

/** How the call ended. A success is only told to screen readers. */
function CallOutcome({ call: { exitCode }, state }: { call: ToolCallEntry; state: CallState }): ReactNode {
  const t = useTranslation()
  if (state === 'running' || state === 'completed') {
    return <VisuallyHidden data-chat-search-skip>{t(stateTexts[state])}</VisuallyHidden>
  }
  // The exit code replaces the general text only when it tells something. A failed call with code
  // 2 shows that code; one with code 0 or no code shows the text for failed.
  const hasCode = state === 'failed' && exitCode !== undefined && exitCode !== 0
  return (
    <span data-chat-search-skip className={styles.outcome}>
      {hasCode ? t('chat.tool.exitCode', { code: exitCode }) : t(stateTexts[state])}
    </span>
  )
}
