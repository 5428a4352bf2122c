/*
 * Turns found sessions into groups of rows for a list, and draws their snippets.
 * `groupTranscriptHits` parses each hit's snippet into pieces, each one UTF-16 unit or a prompt,
 * and `SnippetPieces` joins these into longer runs before it renders them. `LoadMoreSentinel` is
 * independent of both: it watches its own element and calls back when that comes into view.
 */
import { useEffect, useRef, useState } from 'react'
import type { FoundSession, TranscriptHit } from '#common/transcript-search/records.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import styles from './hit-groups.module.css'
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
  /** Hits of the session that are not shown. */
  more: number
}

/** What people call a session, and its agent. */
export type SessionNames = (session: FoundSession) => { label: string; agentName: string }

/** What was found in all conversations, session by session. */
export function groupTranscriptHits(
  sessions: readonly FoundSession[],
  t: Translator,
  namesOf: SessionNames,
): TranscriptHitGroup[] {
  // A Map keeps the last entry written for a key, so reversing first makes the earliest of several
  // sessions with one id win. The filter then compares by identity, which keeps the order of the
  // input.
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
      // With a `hitCount` of 7 and two rows this is 5; a count below the number of rows gives 0.
      return { session, label, rows, more: Math.max(0, hitCount - rows.length) }
    })
}

const textOfPieces = (pieces: readonly SnippetPiece[]) =>
  pieces.map((piece) => (piece.kind === 'prompt' ? '$ ' : piece.ch)).join('')

/** Neighbours that look the same are one element. */
function joinPieces(pieces: readonly SnippetPiece[]) {
  const runs: { text: string; isCode: boolean; isMatch: boolean; isPrompt: boolean }[] = []
  for (const piece of pieces) {
    const isPrompt = piece.kind === 'prompt'
    const run = isPrompt
      ? { text: '$ ', isCode: false, isMatch: false, isPrompt }
      : { text: piece.ch, isCode: piece.code, isMatch: piece.match, isPrompt }
    const last = runs.at(-1)
    // A prompt is never joined, on either side. Joining also puts the halves of a surrogate pair,
    // which arrive as separate pieces, back into one string.
    if (last && !isPrompt && !last.isPrompt && last.isCode === run.isCode && last.isMatch === run.isMatch) {
      last.text += run.text
    } else runs.push(run)
  }
  return runs
}

export function SnippetPieces({ pieces }: { pieces: readonly SnippetPiece[] }) {
  const codeRuns: { isCode: boolean; runs: ReturnType<typeof joinPieces> }[] = []
  for (const run of joinPieces(pieces)) {
    const last = codeRuns.at(-1)
    // A match inside code splits the text but not the element: `npm test` with `test` matched is
    // two runs in one code element.
    if (last && run.isCode && last.isCode) last.runs.push(run)
    else codeRuns.push({ isCode: run.isCode, runs: [run] })
  }
  return codeRuns.map(({ isCode, runs }, index) => {
    const content = runs.map(({ text, isMatch, isPrompt }, place) =>
      isMatch ? (
        <mark key={place} className={styles.match}>
          {text}
        </mark>
      ) : isPrompt ? (
        <span key={place} className={styles.prompt}>
          {text}
        </span>
      ) : (
        text
      ),
    )
    return isCode ? <code key={index}>{content}</code> : <span key={index}>{content}</span>
  })
}

interface LoadMoreSentinelProps {
  hasMore: boolean
  loading?: boolean
  loadingLabel?: string
  onMore: () => void
}

/** Stands at the end of a list, and asks for more as soon as somebody gets there. */
export function LoadMoreSentinel({ hasMore, loading = false, loadingLabel, onMore }: LoadMoreSentinelProps) {
  const ref = useRef<HTMLDivElement>(null)
  const [isInView, setInView] = useState(false)
  // Without a label there is nothing to show instead, so the sentinel then stays during a load.
  const isShown = hasMore && !(loading && loadingLabel)
  useEffect(() => {
    const sentinel = ref.current
    if (!sentinel) return
    const observer = new IntersectionObserver((entries) => setInView(entries.at(-1)!.isIntersecting))
    observer.observe(sentinel)
    return () => {
      observer.disconnect()
      // A labelled load removes the sentinel. Forgetting that it was in view lets the next one ask
      // again if the end is still visible after the load.
      setInView(false)
    }
  }, [isShown])
  useEffect(() => {
    // A changed `onMore` also runs this while the end is in view, so callers should pass a stable
    // function.
    if (hasMore && isInView) onMore()
  }, [hasMore, isInView, onMore])
  if (loading && loadingLabel) return <LoadingStatus label={loadingLabel} />
  return isShown && <div ref={ref} aria-hidden className={styles.sentinel} />
}
