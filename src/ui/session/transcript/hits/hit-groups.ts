/*
 * Turns the sessions found by a search into labelled groups of rows, keeping the given order of
 * sessions and hits. Each row carries its parsed snippet and a plain-text name that says who
 * spoke.
 */
import type { FoundSession, TranscriptHit } from '#common/transcript-search/records.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { parseSnippet, type SnippetPiece } from './snippet.ts'

export interface TranscriptHitRow {
  value: string
  sessionId: string
  taskId: string | null
  hit: TranscriptHit
  pieces: readonly SnippetPiece[]
  groupLabel: string
  accessibleName: string
}

export interface TranscriptHitGroup {
  session: FoundSession
  label: string
  rows: readonly TranscriptHitRow[]
  /** How many hits of the session aren't listed. */
  more: number
}

/** Answers the names of a session and its agent. */
export type SessionNames = (session: FoundSession) => { label: string; agentName: string }

/** Groups the hits of a search through all conversations by session. */
export function groupTranscriptHits(
  sessions: readonly FoundSession[],
  t: Translator,
  namesOf: SessionNames,
): TranscriptHitGroup[] {
  // Later entries overwrite earlier ones in a map, so reversing first lets the first occurrence
  // win: of A1, B, A2 with A twice, A1 and B stay, and A2 is dropped with its hits.
  const distinct = new Map(sessions.toReversed().map((session) => [session.sessionId, session]))
  return sessions
    .filter((session) => distinct.get(session.sessionId) === session)
    .map((session) => {
      const { sessionId, taskId, hits, hitCount } = session
      const { label, agentName } = namesOf(session)
      const rows = hits.map((hit, index): TranscriptHitRow => {
        const pieces = parseSnippet(hit.snippet)
        const role = hit.role === 'user' ? t('goToTranscript.role.user') : agentName
        const accessibleName = `${label}, ${role}: ${textOfPieces(pieces)}`
        return { value: `${sessionId}:${index}`, sessionId, taskId, hit, pieces, groupLabel: label, accessibleName }
      })
      // 12 hits with 5 listed leave 7; the lower bound keeps a smaller `hitCount` from giving a
      // negative number.
      return { session, label, rows, more: Math.max(0, hitCount - rows.length) }
    })
}

const textOfPieces = (pieces: readonly SnippetPiece[]) =>
  pieces.map((piece) => (piece.kind === 'prompt' ? '$ ' : piece.ch)).join('')
