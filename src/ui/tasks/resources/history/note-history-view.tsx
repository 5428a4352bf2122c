/*
 * Shows a note's history in two steps inside one frame: the list of versions, then the changes of
 * the range picked there. The outer view holds the range and whether it is being compared, while
 * the two inner ones report back through callbacks. Going back from a comparison keeps the range,
 * so it is still marked in the list and can be widened. The names of sessions are loaded
 * separately and passed down to both steps.
 */
import { ArrowLeft, History } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { NoteRevision } from '#common/tasks/notes.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { moveFocusByArrow } from '#ui/components/primitives/layers/focusable.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSessionRoster } from '#ui/session/data/roster.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useTaskNoteHistory } from '#ui/work/tasks/notes.ts'
import { DetailFrame } from '../detail/detail-frame.tsx'
import detailStyles from '../detail/detail.module.css'
import type { DetailTitleRow } from '../detail/title-row.ts'
import type { Note } from '#ui/work/notes/note-edits.ts'
import { ActorLabel, RevisionTime } from './actor-label.tsx'
import { actorLabelText, displayActor, noteChangeActors, type RevisionRange, type SessionNames } from './actors.ts'
import styles from './history.module.css'
import { NoteChangeRows } from './note-change-rows.tsx'
import { revisionTimeLabels } from './time-labels.ts'
import { useNoteChanges } from './use-note-changes.ts'
import { useRevisionRestore } from './use-revision-restore.ts'

interface NoteHistoryViewProps {
  taskId: string
  note: Note
  title: string
  /** The person writes in the note: nothing can be restored over that. */
  editing: boolean
  /**
   * Leaves the history as a whole. The comparison also gets it as `onRestored`, while its own way
   * back only returns to the list.
   */
  onBack: () => void
  /** What the pane offers. */
  titleRow?: DetailTitleRow | undefined
}

/** The versions of a note, what each changed, and the way back to one. */
export function NoteHistoryView({ taskId, note, title, editing, onBack, titleRow }: NoteHistoryViewProps) {
  const t = useTranslation()
  const { data: history, error } = useTaskNoteHistory({ taskId, noteId: note.id })
  const { data: sessions } = useSessionRoster(taskId, true)
  // Until the roster has loaded this is an empty map, so the list doesn't wait for it: agents are
  // shown without their session's name and gain it on a later render.
  const names = useMemo(() => new Map(sessions?.map(({ id, label }) => [id, label])), [sessions])
  const [selected, setSelected] = useState<RevisionRange | null>(null)
  // Kept apart from `selected`, so that returning to the list doesn't clear the range. Clearing
  // that instead would leave a shift-click nothing to extend.
  const [isComparing, setComparing] = useState(false)

  function renderBody() {
    // Comes before the test for data: a request that failed without any would otherwise look as if
    // it were still loading.
    if (error) return <p role="alert">{error.message}</p>
    if (!history) return <LoadingStatus label={t('common.loading')} />
    if (!selected || !isComparing) {
      return (
        <RevisionList
          history={history}
          names={names}
          selected={selected}
          onSelect={(range) => {
            // A shift-click opens the comparison at once too, so a range is built by picking one
            // version, going back and shift-clicking another.
            setSelected(range)
            setComparing(true)
          }}
        />
      )
    }
    // Mounted anew on each visit, as the list takes its place in between; gaps opened in an
    // earlier comparison are closed again.
    return (
      <RevisionChanges
        taskId={taskId}
        note={note}
        history={history}
        names={names}
        range={selected}
        canRestore={!editing}
        onBack={() => setComparing(false)}
        onRestored={onBack}
      />
    )
  }
  return (
    <DetailFrame
      title={t('taskDetail.noteHistory.title', { name: title })}
      titleRow={{ leading: titleRow?.leading, trailing: titleRow?.trailing, glyph: <History aria-hidden size={14} /> }}
      actions={
        <Button variant="ghost" size="xs" onClick={onBack}>
          <ArrowLeft aria-hidden />
          {t('taskDetail.noteHistory.back')}
        </Button>
      }
    >
      {renderBody()}
    </DetailFrame>
  )
}

interface RevisionListProps {
  history: readonly NoteRevision[]
  names: SessionNames
  selected: RevisionRange | null
  onSelect: (range: RevisionRange) => void
}

function RevisionList({ history, names, selected, onSelect }: RevisionListProps) {
  const t = useTranslation()
  const now = useNow()
  // Made for the whole list at once, since whether one label needs its seconds depends on the
  // others.
  const times = revisionTimeLabels(history, now, t.locale)
  return (
    <>
      <p className={styles.hint}>{t('taskDetail.noteHistory.hint')}</p>
      <ul
        className={styles.revisions}
        onKeyDown={(event) => moveFocusByArrow(event.currentTarget, event.nativeEvent, 'y')}
      >
        {history.map((revision, index) => {
          // The list must come newest first: the row at index 0 gets the badge of the current
          // version, and `RevisionChanges` takes `history[0]` for it as well.
          const { version, checkboxOnly, baseline } = revision
          const isSelected = selected !== null && version >= selected.from && version <= selected.to
          return (
            <li key={version}>
              <button
                type="button"
                aria-current={isSelected || undefined}
                className={detailStyles.listRow}
                onClick={({ shiftKey }) => {
                  // With 2 to 3 selected, a shift-click on 5 gives 2 to 5, one on 1 gives 1 to 3,
                  // and one on 2 changes nothing. Shift can thus only widen a range; a plain click
                  // starts again with a single version, as does shift before anything was picked.
                  const other = shiftKey && selected ? selected : { from: version, to: version }
                  // Keeps `from` at or below `to` in whichever direction the range grows. The
                  // filters on a range would match no version if the two were swapped.
                  onSelect({ from: Math.min(version, other.from), to: Math.max(version, other.to) })
                }}
              >
                <span className={styles.when}>{times.get(version)}</span>
                <span className={styles.who}>{actorLabelText(t, displayActor(revision, names))}</span>
                {index === 0 && <Badge size="compact">{t('taskDetail.noteHistory.current')}</Badge>}
                {baseline && <Badge size="compact">{t('taskDetail.noteHistory.first')}</Badge>}
                {checkboxOnly && <Badge size="compact">{t('taskDetail.noteHistory.boxes')}</Badge>}
              </button>
            </li>
          )
        })}
      </ul>
    </>
  )
}

/**
 * Both the long and the short text are in the markup, each with a class of its own for the
 * stylesheet. The `aria-label` makes the long one the button's name either way.
 */
export function ChangesBackButton({ onBack }: { onBack: () => void }) {
  const t = useTranslation()
  const label = t('taskDetail.note.changes.back')
  return (
    <Button variant="ghost" size="xs" aria-label={label} onClick={onBack}>
      <ArrowLeft aria-hidden />
      <span className={styles.backLong}>{label}</span>
      <span className={styles.backShort}>{t('taskDetail.note.changes.backShort')}</span>
    </Button>
  )
}

interface RevisionChangesProps {
  taskId: string
  note: Note
  history: readonly NoteRevision[]
  names: SessionNames
  range: RevisionRange
  /**
   * False while the note is being edited. The button is then disabled, not removed.
   */
  canRestore: boolean
  onBack: () => void
  onRestored: () => void
}

function RevisionChanges(props: RevisionChangesProps) {
  const { taskId, note, history, names, range, canRestore, onBack, onRestored } = props
  const t = useTranslation()
  const now = useNow()
  // Only the rows depend on this result. The actors, the time and the restore button come from
  // `history`, so the header is complete while the rows load or after they fail.
  const { rows, tickedBy, isPending, error } = useNoteChanges({ taskId, noteId: note.id }, history, range, names)
  const { restoreRevision, isRestoring } = useRevisionRestore(taskId, note, onRestored)
  // Undefined if the history doesn't hold that version; the time is then left out.
  const newest = history.find(({ version }) => version === range.to)
  // Restoring acts on the newer end of the range. Of four versions, 2 to 3 offers to restore 3,
  // while 2 to 4 offers nothing, as 4 is what the note already holds.
  const isCurrent = range.to === history[0]?.version
  return (
    <section className={styles.area}>
      <header className={styles.changesHeader}>
        <ChangesBackButton onBack={onBack} />
        <span className={styles.summary}>
          {noteChangeActors(history, range, names).map((actor, index) => (
            <ActorLabel key={`${actor.kind}:${index}`} taskId={taskId} actor={actor} />
          ))}
          {newest && <RevisionTime at={newest.writtenAt} now={now} />}
        </span>
        {!isCurrent && (
          <Button size="xs" loading={isRestoring} disabled={!canRestore} onClick={() => void restoreRevision(range.to)}>
            {t('taskDetail.note.changes.restore')}
          </Button>
        )}
      </header>
      {isPending && <LoadingStatus label={t('common.loading')} />}
      {error && <p role="alert">{error.message}</p>}
      {!isPending && !error && <NoteChangeRows rows={rows} tickedBy={tickedBy} />}
    </section>
  )
}
