/*
 * Edits a folder path as plain text and offers folders to complete it with. The text belongs to
 * the parent and comes back through `onChange`; only the open state and the highlighted row are
 * kept here. While the list is open, `useFolders` lists the part up to the last separator and
 * filters it by the rest, and an accepted folder gets a separator so that its own subfolders come
 * next. `folderProblem` turns a listing into a message for the form that checks the folder, and
 * both read the same kind of listing.
 */
import { useQuery } from '@tanstack/react-query'
import { Folder } from 'lucide-react'
import { useId, useState, type KeyboardEvent } from 'react'
import { baseName } from '#common/text/base-name.ts'
import { isFolder, type DirectoryListing } from '#contract/requests/directories.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { floatingSurface } from '#ui/components/primitives/layers/anchored-layer.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './folder-field.module.css'

/**
 * Limits folders found by a listing; recent ones are shown as they come.
 */
const maxSuggestions = 8

interface FolderFieldProps {
  id: string
  value: string
  onChange: (path: string) => void
  /** Offered while nothing is written. */
  recent: readonly string[]
  /** Why the folder can't be taken. */
  error?: string | undefined
}

/** A path that completes itself folder by folder, like one in a shell. */
export function FolderField({ id, value, onChange, recent, error }: FolderFieldProps) {
  const t = useTranslation()
  const listId = useId()
  const [isOpen, setOpen] = useState(false)
  const [active, setActive] = useState(0)
  // A closed list asks the backend for nothing.
  const found = useFolders(value, isOpen)
  const suggestions = value === '' ? recent : found
  // Goes out as `aria-expanded`, which the dialogs around this field read on Escape to let the
  // list close before they do.
  const isShown = isOpen && suggestions.length > 0

  // Another text means another list, so the highlight returns to the first row; an index kept from
  // a longer list could point past the end.
  const write = (path: string) => {
    onChange(path)
    setActive(0)
    setOpen(true)
  }
  // A recent folder is taken whole, as a finished choice. A found one gets a separator: `/code/sh`
  // completed to `/code/shop` becomes `/code/shop/`, which makes `/code/shop/` the next parent to
  // list.
  const accept = (path: string) => write(value === '' ? path : path + separatorOf(path))
  const onKeyDown = (event: KeyboardEvent) => {
    // With no list to steer, Enter, Tab and the arrows keep their usual meaning.
    if (!isShown || event.ctrlKey || event.metaKey || event.altKey) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    // Adding the length keeps the remainder from going negative: Up from row 0 of 3 gives (0 - 1 +
    // 3) % 3 = 2, the last row.
    if (step) setActive((active + step + suggestions.length) % suggestions.length)
    else if (event.key === 'Escape') setOpen(false)
    else if (event.key === 'Enter' || (event.key === 'Tab' && !event.shiftKey)) accept(suggestions[active]!)
    else return
    // Reached only by keys the list has used, so Tab completes instead of leaving the field and
    // Enter goes no further as a default action.
    event.preventDefault()
  }
  return (
    <div className={styles.field} onBlur={() => setOpen(false)}>
      <Input
        id={id}
        size="md"
        role="combobox"
        autoComplete="off"
        spellCheck={false}
        aria-expanded={isShown}
        aria-controls={listId}
        aria-autocomplete="list"
        aria-activedescendant={isShown ? `${listId}-${active}` : undefined}
        aria-invalid={error ? true : undefined}
        aria-describedby={error ? `${id}-error` : undefined}
        status={error ? 'error' : undefined}
        placeholder={t('directoryPicker.pathPlaceholder')}
        value={value}
        onChange={(event) => write(event.currentTarget.value)}
        onClick={() => setOpen(true)}
        onKeyDown={onKeyDown}
      />
      {isShown && (
        <div
          id={listId}
          role="listbox"
          aria-label={t('directoryPicker.suggestionsLabel')}
          className={mergeClassNames(floatingSurface, styles.list)}
        >
          {suggestions.map((path, place) => (
            <div
              key={path}
              id={`${listId}-${place}`}
              role="option"
              tabIndex={-1}
              aria-selected={place === active}
              className={styles.option}
              onMouseDown={(event) => {
                // Pressing the mouse would move focus out of the input, and the blur would close
                // the list. Keeping focus lets the person go on into the next folder.
                event.preventDefault()
                accept(path)
              }}
            >
              <Folder aria-hidden className={iconClass(undefined, styles.icon)} />
              {baseName(path)}
              <span className={styles.path}>{path}</span>
            </div>
          ))}
        </div>
      )}
      {error && (
        <p id={`${id}-error`} role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </div>
  )
}

/** The folders whose paths begin with the text. */
function useFolders(text: string, enabled: boolean): string[] {
  const { app } = useBackendClient()
  // `/code/sh` splits into `/code/` and `sh`. A text with no separator doesn't match, so the
  // parent stays empty and the query is off.
  const [, parent = '', begun = ''] = /^(.*[\\/])([^\\/]*)$/.exec(text) ?? []
  // The key holds only the parent, so further letters of a name filter the listing at hand instead
  // of asking again.
  const { data } = useQuery({
    queryKey: queryKeys.directoryListings(parent),
    queryFn: () => app.listDirectory(parent),
    enabled: enabled && parent !== '',
  })
  const words = begun.toLowerCase()
  // Names starting with a dot stay out until the person types one. The cut comes after the
  // filters, so hidden or unlike names don't use up places.
  return (data?.entries ?? [])
    .filter((entry) => isFolder(entry) && entry.name.toLowerCase().startsWith(words))
    .filter(({ name }) => begun.startsWith('.') || !name.startsWith('.'))
    .slice(0, maxSuggestions)
    .map(({ name }) => parent + name)
}

/**
 * A backslash only for a path that has no forward slash: `C:\code` gets one, while a mixed path or
 * one without separators gets `/`.
 */
const separatorOf = (path: string) => (path.includes('\\') && !path.includes('/') ? '\\' : '/')

/** What is wrong with a folder that can't be listed; null for one that can. */
export function folderProblem(t: Translator, { path, parent, error, errorCode }: DirectoryListing): string | null {
  if (error === undefined) return null
  // A path without a parent stands in for its own parent in the message.
  const place = { name: baseName(path), parent: parent ?? path }
  if (errorCode === 'ENOENT') return t('directoryPicker.errorNotFoundFolder', place)
  if (errorCode === 'ENOTDIR') return t('directoryPicker.errorNotDirectory', place)
  return errorCode === 'EACCES' || errorCode === 'EPERM' ? t('directoryPicker.errorPermissionDenied', { path }) : error
}
