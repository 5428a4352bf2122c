/*
 * Offers to copy a note's text and to save it as a file, for both the card and the document
 * header.
 */
import { Save } from 'lucide-react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { CopyIconButton } from '../detail/copy-icon-button.tsx'
import { saveNoteAsFile } from './save-note-as-file.ts'

export function NoteToolbar({ title, content }: { title: string; content: string }) {
  const t = useTranslation()
  return (
    <>
      <CopyIconButton text={content} label={t('contextMenu.copy')} />
      <IconButton
        size="xs"
        label={t('files.saveAs')}
        disabled={content === ''}
        onClick={() => {
          // Saving is asynchronous, so a failure has to be caught here to reach the person;
          // nothing else waits for the promise.
          saveNoteAsFile(title, content).catch((err: Error) => reportTaskFailure('files.saveFailed', err))
        }}
      >
        <Save aria-hidden />
      </IconButton>
    </>
  )
}
