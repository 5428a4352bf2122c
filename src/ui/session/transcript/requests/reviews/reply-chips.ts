import { useQuery } from '@tanstack/react-query'
import { createContext, use, useEffect, useMemo, useRef } from 'react'
import type { ReviewItem, ReviewReply } from '#common/reviews/review-item.ts'
import { baseName } from '#common/text/base-name.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { reviewItemsQuery } from './review-items.ts'
import { useNoteLabels } from './use-note-labels.ts'

/** A comment with an unread reply of the agent. */
export interface AgentReplyRow {
  itemId: string
  path: string
  /** The name of the file or note for the person. */
  file: string
  note: ReviewItem['note'] | undefined
  startLine: number
  endLine: number
  replyExcerpt: string
  resolved: boolean
  homeKey: string
  latestAgentReplyAt: number
}

const excerptLength = 140

const fileNameOf = ({ path }: ReviewItem) => baseName(path)

/** The comments with unread replies, the newest reply first. */
export function agentReplyRows(
  items: readonly ReviewItem[],
  sessionId: string,
  fileLabel: (item: ReviewItem) => string = fileNameOf,
): AgentReplyRow[] {
  const rows = items.flatMap((item): AgentReplyRow[] => {
    const reply = item.kind === 'comment' ? unseenReply(item, sessionId) : undefined
    if (!reply) return []
    const { id: itemId, path, note, startLine, endLine, homeKey, resolvedAt } = item
    return [
      {
        itemId,
        path,
        file: fileLabel(item),
        note,
        startLine,
        endLine,
        replyExcerpt: excerptOf(reply.body),
        resolved: resolvedAt !== null,
        homeKey,
        latestAgentReplyAt: reply.createdAt,
      },
    ]
  })
  return rows.toSorted((one, other) => other.latestAgentReplyAt - one.latestAgentReplyAt)
}

const unseenReply = ({ replies, repliesSeenAt }: ReviewItem, sessionId: string): ReviewReply | undefined =>
  replies.findLast(
    (reply) =>
      reply.author === 'agent' && reply.sessionId === sessionId && reply.createdAt > (repliesSeenAt ?? -Infinity),
  )

function excerptOf(body: string): string {
  const text = body.replace(/\s+/g, ' ').trim()
  return text.length > excerptLength ? `${text.slice(0, excerptLength - 1).trimEnd()}…` : text
}

const noItems: readonly ReviewItem[] = []
const none: { rows: AgentReplyRow[]; count: number } = { rows: [], count: 0 }

/** `count` is how many comments the session has got. */
export function useReviewReplyChips(taskId: string, sessionId: string) {
  const { data: items = noItems } = useQuery(reviewItemsQuery(useBackendClient(), taskId))
  const noteLabelOf = useNoteLabels(items)
  return useMemo(() => {
    const rows = agentReplyRows(items, sessionId, (item) => noteLabelOf(item) ?? fileNameOf(item))
    if (rows.length === 0) return none
    const isOurs = ({ kind, sends }: ReviewItem) =>
      kind === 'comment' && sends.some((send) => send.sessionId === sessionId)
    return { rows, count: items.filter(isOurs).length }
  }, [items, sessionId, noteLabelOf])
}

/** Opens the views that show comments. */
export interface ReviewPlaces {
  /** Shows a comment in the task's uncommitted changes; answers false when no window could. */
  revealInChanges(place: { taskId: string; homeKey: string; itemId: string }): Promise<boolean>
  openTaskPage: (taskId: string) => void
  openNote(place: { taskId: string; noteId: string; commentId: string }): void
}

/** Null in pages from which no such view can be opened. */
export const ReviewPlacesContext = createContext<ReviewPlaces | null>(null)

export function useOpenReviewComment(taskId: string): { open: (row: AgentReplyRow) => Promise<void> } {
  const places = use(ReviewPlacesContext)
  return {
    async open({ note, itemId, homeKey }) {
      if (note) places?.openNote({ taskId, noteId: note.noteId, commentId: itemId })
      else if (!(await places?.revealInChanges({ taskId, homeKey, itemId }))) places?.openTaskPage(taskId)
    },
  }
}

/** Announces each new reply of the agent to screen reader users. */
export function useAnnounceNewReviewChips(taskId: string, rows: readonly AgentReplyRow[], enabled: boolean): void {
  const t = useTranslation()
  const { dataUpdatedAt: version } = useQuery(reviewItemsQuery(useBackendClient(), taskId))
  /** How many replies there were when the comments were first read: those aren't announced. */
  const baseline = useRef<number>(undefined)
  useEffect(() => {
    if (version === 0) return
    const added = rows.length - (baseline.current ?? rows.length)
    baseline.current = rows.length
    if (enabled && added > 0) announceText(t('chat.reviewChips.added', { count: added }))
  }, [rows, version, enabled, t])
}
