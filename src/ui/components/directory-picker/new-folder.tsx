/*
 * An inline form that makes a folder inside the given parent. The name is first compared with the
 * known ones and then sent to the backend; a failure from either step ends in the same problem
 * text below the input, and success is handed to the caller. Escape closes the form, as the cancel
 * button does.
 */
import { useRef, useState, type FormEvent } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Input } from '../inputs/text-inputs.tsx'
import { Button } from '../primitives/button/button.tsx'
import { useEscapeWithin } from '../primitives/layers/use-escape-within.ts'
import { useCreateDirectory } from './use-directory-browser.ts'
import styles from './directory-picker.module.css'

interface NewFolderFormProps {
  parent: string
  /** Hidden ones too. */
  names: readonly string[]
  onCreated: (parent: string, name: string) => void
  onClose: () => void
}

export function NewFolderForm({ parent, names, onCreated, onClose }: NewFolderFormProps) {
  const t = useTranslation()
  const form = useRef<HTMLFormElement>(null)
  const [name, setName] = useState('')
  const [problem, setProblem] = useState<string>()
  const create = useCreateDirectory()
  useEscapeWithin(form, onClose)

  function submit(event: FormEvent): void {
    event.preventDefault()
    const wanted = name.trim()
    // Enter can submit the form again while a request is running, so a pending one blocks the
    // next.
    if (wanted === '' || create.isPending) return
    // The comparison is exact: 'Docs' passes where 'docs' exists, and the backend decides.
    if (names.includes(wanted)) return setProblem(t('directoryPicker.folderExists', { name: wanted }))
    create.mutate(
      { parent, name: wanted },
      {
        // The hook's own onSuccess is awaited before this runs, so the listings in use have been
        // read again by the time the caller hears of the new folder.
        onSuccess: () => onCreated(parent, wanted),
        onError({ message }) {
          // The codes are looked for in the message text. EEXIST can still arrive when the folder
          // appeared after the names were read.
          if (message.includes('EEXIST')) setProblem(t('directoryPicker.folderExists', { name: wanted }))
          else if (/EACCES|EPERM/.test(message)) {
            setProblem(t('directoryPicker.createPermissionDenied', { path: parent }))
          } else setProblem(message)
        },
      },
    )
  }
  return (
    <form ref={form} className={styles.newFolder} onSubmit={submit}>
      <Input
        size="sm"
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- it takes the place of what was pressed
        autoFocus
        autoComplete="off"
        spellCheck={false}
        aria-label={t('directoryPicker.newFolderNamePlaceholder')}
        placeholder={t('directoryPicker.newFolderNamePlaceholder')}
        status={problem ? 'error' : undefined}
        value={name}
        onChange={(event) => {
          setName(event.currentTarget.value)
          setProblem(undefined)
        }}
      />
      <Button type="submit" size="sm" loading={create.isPending}>
        {t('common.create')}
      </Button>
      <Button size="sm" variant="ghost" onClick={onClose}>
        {t('common.cancel')}
      </Button>
      {problem && (
        <p role="alert" className={styles.error}>
          {problem}
        </p>
      )}
    </form>
  )
}
