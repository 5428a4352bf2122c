/*
 * Renders a note's Markdown with links, code, tickable boxes and headings that can be linked to.
 * The contexts carry the tick handling and the heading links down to the Markdown parts, while
 * `bodyRef` gives the caller, the section lookup and the comments the same element.
 */
import { useEffect, useMemo, type RefObject } from 'react'
import { entityLink } from '#common/links/entity-link.ts'
import { HeadingLinkContext } from '#ui/components/markdown/headings.tsx'
import { Markdown, type MarkdownComponents } from '#ui/components/markdown/markdown.tsx'
import { TaskToggleContext } from '#ui/components/markdown/task-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { InlineCode } from '#ui/session/transcript/rows/content/inline-code.tsx'
import { MessageLink } from '#ui/session/transcript/rows/content/message-link.tsx'
import { changesViews } from '#ui/changes/changes-views.ts'
import { preloadNoteEditor } from './note-editor.tsx'
import type { Note } from '#ui/work/notes/note-edits.ts'
import { useShownSection } from '#ui/work/notes/note-reveal.ts'
import styles from './note.module.css'
import { useNoteTicks } from './use-note-ticks.ts'

/**
 * Defined once outside the component, so the Markdown gets the same object on each render.
 */
const components: MarkdownComponents = { a: MessageLink, code: InlineCode }

interface NoteReaderProps {
  taskId: string
  note: Note
  bodyRef: RefObject<HTMLDivElement | null>
}

/** A note as a document, whose boxes can be ticked. */
export function NoteReader({ taskId, note, bodyRef }: NoteReaderProps) {
  const t = useTranslation()
  // May be absent, hence the check before it is rendered.
  const { NoteComments } = changesViews
  const ticks = useNoteTicks(taskId, note)
  // For the slug `plan` the link ends in `?section=plan`. Memoised, as a new function on each
  // render would render each user of the context again.
  const headingLink = useMemo(() => (slug: string) => `${entityLink('note', note.id)}?section=${slug}`, [note.id])
  useShownSection(note.id, bodyRef)
  useEffect(preloadNoteEditor, [])
  // A note of nothing but spaces counts as blank too. `bodyRef` then stays null, which callers
  // have to allow for.
  if (note.content.trim() === '') return <p className={styles.blank}>{t('taskDetail.note.blank')}</p>
  return (
    <TaskToggleContext value={ticks}>
      <HeadingLinkContext value={headingLink}>
        <div ref={bodyRef} className={styles.reader}>
          <Markdown source={note.content} components={components} />
          {NoteComments && <NoteComments taskId={taskId} note={note} body={bodyRef} />}
        </div>
      </HeadingLinkContext>
    </TaskToggleContext>
  )
}
