/*
 * Shows a note either as a card or as a document with its own header, after `NoteLoader` has read
 * it. The document moves between reader, editor and history, and opens the editor at the line the
 * reader was scrolled to. `NoteDocument` builds the actions once and `NoteHeader` places them, in
 * a full title row or in a slimmer one without the title.
 */
import { Ellipsis, History, NotebookText, Pencil } from 'lucide-react'
import { useRef, useState } from 'react'
import type { NoteResource } from '#common/tasks/task-resources.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { findScrollParent } from '#ui/foundation/helpers/scrolling.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useResourceRename, type ResourceRename } from '../actions/use-resource-rename.ts'
import { DetailTitle, NameEditor } from '../detail/detail-title.tsx'
import detailStyles from '../detail/detail.module.css'
import { HeaderMenuButton } from '../detail/header-menu-button.tsx'
import { useKeptScroll } from '../detail/kept-scroll.ts'
import type { DetailTitleRow } from '../detail/title-row.ts'
import { RevisionTime } from '../history/actor-label.tsx'
import { NoteHistoryView } from '../history/note-history-view.tsx'
import { NoteCard } from './note-card.tsx'
import { NoteEditor } from './note-editor.tsx'
import type { Note } from '#ui/work/notes/note-edits.ts'
import { NoteReader } from './note-reader.tsx'
import { noteTitleText } from '#ui/work/notes/note-title.ts'
import { NoteToolbar } from './note-toolbar.tsx'
import { firstVisibleLine } from '#ui/work/notes/source-lines.ts'
import { useNoteCardState } from './use-note-card-state.ts'
import { useNoteNameMenu } from './use-note-name-menu.ts'
import { NoteLoader } from './note-loader.tsx'
import styles from './note.module.css'

/** `on-rename`: whoever shows the note names it, and only a new name is written here. */
export type NoteTitleMode = 'row' | 'on-rename'

interface NoteViewProps {
  taskId: string
  resource: NoteResource
  variant?: 'card' | 'document'
  /**
   * Counts only for the `document` variant, and gives way to `row` when `titleRow` brings a name
   * menu, which needs a title to hang on.
   */
  noteTitle?: NoteTitleMode
  titleRow?: DetailTitleRow | undefined
}

/** A note to be read and written: as a card among others, or as a document of its own. */
export const NoteView = ({ taskId, resource, variant = 'card', noteTitle = 'row', titleRow }: NoteViewProps) => (
  <NoteLoader taskId={taskId} noteId={resource.id}>
    {(note) =>
      variant === 'card' ? (
        <NoteCard taskId={taskId} note={note} resource={resource} />
      ) : (
        <NoteDocument
          taskId={taskId}
          note={note}
          resource={resource}
          titleMode={titleRow?.nameMenu ? 'row' : noteTitle}
          titleRow={titleRow}
        />
      )
    }
  </NoteLoader>
)

interface NoteDocumentProps {
  taskId: string
  note: Note
  resource: NoteResource
  titleMode: NoteTitleMode
  titleRow: DetailTitleRow | undefined
}

function NoteDocument({ taskId, note, resource, titleMode, titleRow }: NoteDocumentProps) {
  const t = useTranslation()
  // Kept here and not in the editor, so the mode and the edit survive a visit to the history.
  const state = useNoteCardState(note)
  const rename = useResourceRename(taskId, resource)
  const [showsHistory, setShowsHistory] = useState(false)
  const body = useRef<HTMLDivElement>(null)
  // The key holds the note's id, so each note has its own scroll position.
  const keepScroll = useKeptScroll(`note:${note.id}`)
  const title = noteTitleText(t, note)
  // Has to come after the hooks above, which must run in the same order on each render.
  if (showsHistory) {
    // `editing` tells here whether there is unsaved text, not whether the editor was open.
    return (
      <NoteHistoryView
        taskId={taskId}
        note={note}
        title={title}
        editing={state.edit !== undefined}
        onBack={() => setShowsHistory(false)}
        titleRow={titleRow}
      />
    )
  }

  // Measures before it switches, because the reader and its scroll position are gone once the
  // editor is shown.
  function edit() {
    const scroller = body.current && findScrollParent(body.current)
    // Undefined when the note is blank, as the reader then renders no body, or when nothing around
    // it scrolls.
    const line = body.current && scroller ? firstVisibleLine(body.current, scroller) : undefined
    state.setEditing(true, line === undefined || line === 1 ? { at: 'end' } : { at: 'line', line })
  }
  // The pencil calls `edit` only on the way in; on the way out there is no place to measure. It
  // also takes the focus back when the editor is done.
  const actions = (
    <>
      <NoteToolbar title={title} content={note.content} />
      <IconButton size="xs" label={t('taskDetail.note.history')} onClick={() => setShowsHistory(true)}>
        <History aria-hidden />
      </IconButton>
      <IconButton
        ref={state.editRef}
        size="xs"
        label={t(state.editing ? 'taskDetail.note.read' : 'taskDetail.note.edit')}
        aria-pressed={state.editing}
        onClick={() => (state.editing ? state.setEditing(false) : edit())}
      >
        <Pencil aria-hidden />
      </IconButton>
    </>
  )
  // The kept scroll belongs to the reader's frame alone; the editor scrolls by itself.
  return (
    <section className={detailStyles.frame}>
      <NoteHeader {...{ note, title, titleMode, titleRow, rename, actions }} />
      {state.editing ? (
        <NoteEditor taskId={taskId} note={note} state={state} />
      ) : (
        <div ref={keepScroll} className={detailStyles.body}>
          <div className={styles.page}>
            <NoteReader taskId={taskId} note={note} bodyRef={body} />
          </div>
        </div>
      )}
    </section>
  )
}

interface NoteHeaderProps extends Pick<NoteDocumentProps, 'note' | 'titleMode' | 'titleRow'> {
  title: string
  rename: ResourceRename
  actions: React.ReactNode
}

function NoteHeader({ note, title, titleMode, titleRow, rename, actions }: NoteHeaderProps) {
  const t = useTranslation()
  const now = useNow()
  // Called before the branch because both headers use it: the first in the title row, the second
  // behind the "more actions" button.
  const nameMenu = useNoteNameMenu(note, rename)
  if (titleMode === 'row') {
    // `titleRow` is spread last below, so a glyph or name menu from the caller replaces these
    // defaults.
    const glyph = <NotebookText aria-hidden className={iconClass('md')} />
    return (
      <header className={detailStyles.header}>
        <DetailTitle title={title} titleRow={{ glyph, nameMenu, ...titleRow }} rename={rename} actions={actions} />
      </header>
    )
  }
  // The title isn't written here, as whoever shows the note does that. Its place holds the time of
  // the last change, or the name field while renaming.
  return (
    <header className={detailStyles.header}>
      <div className={detailStyles.titleRow}>
        {titleRow?.leading}
        {rename.renaming ? (
          <NameEditor name={title} rename={rename} />
        ) : (
          <span className={styles.updated}>
            {t('taskDetail.note.updated')} <RevisionTime at={note.updatedAt} now={now} />
          </span>
        )}
        <span className={detailStyles.actions}>
          {actions}
          <HeaderMenuButton label={t('taskDetail.fileTab.moreActions')} align="end" sections={nameMenu}>
            <Ellipsis aria-hidden />
          </HeaderMenuButton>
          {titleRow?.trailing}
        </span>
      </div>
    </header>
  )
}
