/*
 * Shows where a session came from, as up to two lines: the conversation it continues and the
 * session that started it. `SessionOriginLines` resolves both references, falls back to the task's
 * archived sessions for an unknown source, and turns each result into an `OriginLineModel`.
 * `OriginLine` draws such a model as a button or as plain text, depending on whether it can be
 * opened. The tooltip around the label adds the session's own name when the label is a task's
 * name.
 */
import { useQuery } from '@tanstack/react-query'
import { use, type ReactElement } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SessionPaneContext } from '../session-pane.ts'
import {
  sessionOriginKey,
  useReferencedSession,
  useTaskRelation,
  type ReferencedSession,
} from './referenced-session.ts'
import styles from './session-origin-lines.module.css'

export interface OriginLineModel {
  prefix: string
  label: string
  /** The session's own name, when `label` is another one. */
  sessionTip?: string
  /**
   * The button's accessible name. It replaces the visible label for screen readers, so it repeats
   * the prefix and the name.
   */
  openLabel: string
  /**
   * Null draws the label as text instead of a button.
   */
  onOpen: (() => void) | null
}

/**
 * Builds the texts of a line. With `text` "Fix login" and `session` "Draft", the label is "Fix
 * login", the tip names "Draft", and the button's name mentions both. Without `session` there is
 * no tip and the shorter button name is used.
 */
export function originLineModel(
  t: Translator,
  prefix: string,
  { text: name, session }: Omit<ReferencedSession, 'record'>,
  onOpen: (() => void) | null,
): OriginLineModel {
  return {
    prefix,
    label: name,
    ...(session && { sessionTip: t('chat.emptyState.originSessionTip', { name: session }) }),
    openLabel: session
      ? t('chat.emptyState.openOriginSessionIn', { notice: prefix, name, session })
      : t('chat.emptyState.openOriginSession', { notice: prefix, name }),
    onOpen,
  }
}

interface SessionOriginLinesProps {
  session: SessionRecord
  onOpenSession?: ((session: SessionRecord) => void) | undefined
  /** The empty state has a layout of its own for these lines. */
  placement?: 'empty-state' | 'transcript'
}

/**
 * Says which conversation a session continues, and which session started it. Draws nothing for one that a person has
 * started from scratch.
 */
export function SessionOriginLines({ session, onOpenSession, placement = 'transcript' }: SessionOriginLinesProps) {
  const t = useTranslation()
  const { sourceSessionId, startedBySessionId, startedAs, taskId } = session
  const source = useReferencedSession(sourceSessionId, taskId)
  // A source that the page knows passes undefined here, which keeps the query for archived
  // sessions switched off.
  const archived = useArchivedSource(taskId, source.record ? undefined : sourceSessionId)
  const starter = useReferencedSession(startedBySessionId, taskId)
  const relation = useTaskRelation(taskId, starter.record?.taskId)
  const { openArchivedSession } = use(SessionPaneContext)
  // Opening needs both a known record and a handler from the parent.
  const openerOf = ({ record }: ReferencedSession) => (record && onOpenSession ? () => onOpenSession(record) : null)

  const lines: OriginLineModel[] = []
  if (sourceSessionId) {
    // For an archived source `source.text` would be just a shortened id, because no record was
    // found; the archived entry has a real label.
    const text = archived ? t('chat.emptyState.archivedSource', { name: archived.label }) : source.text
    // Undefined unless the session is archived and the pane can open it. The fallback then yields
    // null for an archived source, since it has no record, and the line becomes plain text.
    const openArchived = archived && openArchivedSession && (() => openArchivedSession(archived.sessionId))
    const open = openArchived ?? openerOf(source)
    lines.push(originLineModel(t, t('chat.emptyState.continuesFrom'), { ...source, text }, open))
  }
  if (startedBySessionId) {
    // A known `startedAs` role decides the wording before the relation between the tasks does.
    lines.push(originLineModel(t, t(sessionOriginKey(startedAs, relation)), starter, openerOf(starter)))
  }
  if (lines.length === 0) return null
  // The open label contains the prefix as well as the name, which keeps the keys apart when one
  // session is both source and starter.
  const drawn = lines.map((line) => <OriginLine key={line.openLabel} line={line} />)
  // The empty state gets the bare lines, without the column around them.
  return placement === 'empty-state' ? drawn : <div className={styles.column}>{drawn}</div>
}

/** The continued session, when it is archived and so isn't in the page's list. */
function useArchivedSource(taskId: string | undefined, sessionId: string | undefined) {
  const { agent } = useBackendClient()
  const { data } = useQuery({
    queryKey: queryKeys.archivedSessions.forTask(taskId ?? ''),
    queryFn: () => agent.listArchivedForTask(taskId ?? ''),
    enabled: taskId !== undefined && sessionId !== undefined,
  })
  // The list is cached per task and can hold many sessions, so the wanted one is picked out here.
  return data?.find((session) => session.sessionId === sessionId)
}

export function OriginLine({ line: { prefix, label, sessionTip, openLabel, onOpen } }: { line: OriginLineModel }) {
  return (
    <div className={styles.line}>
      <span className={styles.prefix}>{prefix}</span>
      <LabelWithSessionTip label={label} sessionTip={sessionTip} namedByControl={onOpen !== null}>
        {onOpen ? (
          <Button variant="plain" size="xs" aria-label={openLabel} className={styles.label} onClick={onOpen}>
            {label}
          </Button>
        ) : (
          <span className={styles.label}>{label}</span>
        )}
      </LabelWithSessionTip>
    </div>
  )
}

interface LabelWithSessionTipProps {
  label: string
  sessionTip?: string | undefined
  /** The surrounding control names the session for screen readers. */
  namedByControl: boolean
  /**
   * Must be a single element, because `asChild` makes it the tooltip's trigger.
   */
  children: ReactElement
}

function LabelWithSessionTip({ label, sessionTip, namedByControl, children }: LabelWithSessionTipProps) {
  if (!sessionTip) return <TruncationTooltip content={label}>{children}</TruncationTooltip>
  // The button's label already tells screen readers both names, so the tooltip is hidden from them
  // there. For plain text the attribute is left out and the tip can be read.
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent aria-hidden={namedByControl || undefined}>
        <p>{label}</p>
        <p>{sessionTip}</p>
      </TooltipContent>
    </Tooltip>
  )
}
