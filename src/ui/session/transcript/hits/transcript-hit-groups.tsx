/*
 * Renders grouped hits as labelled groups of selectable items. Each row passes its pieces to
 * `SnippetPieces`, which works in two steps: `joinPieces` merges units that look the same into
 * runs, and then neighbouring code runs are gathered into one element. Selecting an item hands its
 * whole row to `onOpen`.
 */
import { CommandItem } from '#ui/components/surfaces/command-list.tsx'
import type { TranscriptHitGroup, TranscriptHitRow } from './hit-groups.ts'
import type { SnippetPiece } from './snippet.ts'
import styles from './transcript-hit-groups.module.css'

interface TranscriptHitGroupsProps {
  groups: readonly TranscriptHitGroup[]
  onOpen: (row: TranscriptHitRow) => void
}

/** Lists the hits by session, as items of a `CommandItems`. */
export function TranscriptHitGroups({ groups, onOpen }: TranscriptHitGroupsProps) {
  // The visible heading is hidden from assistive technology because the group already carries the
  // same label.
  return groups.map(({ session, label, rows, more }) => (
    <div key={session.sessionId} role="group" aria-label={label}>
      <div aria-hidden className={styles.heading}>
        <span className={styles.label}>{label}</span>
        {more > 0 && `+${more}`}
      </div>
      {rows.map((row) => (
        <CommandItem key={row.value} value={row.value} aria-label={row.accessibleName} onSelect={() => onOpen(row)}>
          <span className={styles.snippet}>
            <SnippetPieces pieces={row.pieces} />
          </span>
        </CommandItem>
      ))}
    </div>
  ))
}

/** Joins neighbouring pieces that look the same into one element. */
function joinPieces(pieces: readonly SnippetPiece[]) {
  const runs: { text: string; isCode: boolean; isMatch: boolean; isPrompt: boolean }[] = []
  for (const piece of pieces) {
    const isPrompt = piece.kind === 'prompt'
    const run = isPrompt
      ? { text: '$ ', isCode: false, isMatch: false, isPrompt }
      : { text: piece.ch, isCode: piece.code, isMatch: piece.match, isPrompt }
    const last = runs.at(-1)
    // Runs are new objects, so appending to the last one leaves the pieces untouched. A prompt
    // neither joins a run nor lets later text join it.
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
    // Only code is gathered: `npm test` with `test` matched stays one code element with a mark
    // inside, while each run outside code gets its own span.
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
