/*
 * A modal dialog walks through folders and ends in a picked path, a set of files to upload, or a
 * cancellation. `useDirectoryBrowser` holds the open folder, its listing and the highlighted name;
 * the component adds what is typed and which entries and forms show. From these it derives, on
 * each render, the shown entries, the selected path and the problem to report, so none of them can
 * go stale. Typed text goes before the selection: it is resolved by `goTo` first, and only a
 * result of the wanted kind is picked.
 */
import { Eye, EyeOff, FolderPlus, Upload } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { isOnBackEndsComputer, remoteComputerName } from '#ui/foundation/back-end-machine.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { announceText } from '../primitives/announce-text.ts'
import { Button } from '../primitives/button/button.tsx'
import { IconButton } from '../primitives/button/icon-button.tsx'
import { useCopiedFlag } from '../primitives/clipboard/use-copied-flag.ts'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../primitives/dialog/dialog.tsx'
import { LoadingStatus } from '../primitives/status/spinner.tsx'
import { EntryList } from './entry-list.tsx'
import { listEntries, type PickerEntry, type ShownEntries } from './entries.ts'
import { KeyHints } from './key-hints.tsx'
import { listingErrorText } from './listing-errors.ts'
import { NewFolderForm } from './new-folder.tsx'
import { PathBar } from './path-field.tsx'
import type { DirectoryPickerProps } from './picker-opener.ts'
import { joinPath } from './picker-paths.ts'
import { useDirectoryBrowser } from './use-directory-browser.ts'
import styles from './directory-picker.module.css'

/** Lets the person choose a folder or a file of the machine that the back end runs on. */
export default function DirectoryPicker({ options, onPick, onUpload, onCancel }: DirectoryPickerProps) {
  const { defaultPath, mode, takesUploads = false, title } = options
  const t = useTranslation()
  const browser = useDirectoryBrowser(defaultPath, mode)
  // Null means that no path is being typed. An empty string means that the field is in use but
  // holds nothing, so the two must not be treated alike.
  const [typed, setTyped] = useState<string | null>(null)
  // Serves the key hints alone: they differ while the path field offers suggestions.
  const [isSuggesting, setSuggesting] = useState(false)
  // What the person switched on. A highlighted name with a leading dot shows hidden entries as
  // well, without changing this.
  const [withHidden, setWithHidden] = useState(false)
  const [isNaming, setNaming] = useState(false)
  const list = useRef<HTMLDivElement>(null)
  const upload = useRef<HTMLInputElement>(null)

  const withFiles = mode === 'file-path'
  const { highlight, highlighted, listing, open, path, typedError, up } = browser
  const shown = listEntries(listing?.entries ?? [], {
    withFiles,
    // What was asked for by its name shows, hidden or not.
    withHidden: withHidden || highlighted?.startsWith('.') === true,
  })
  const remote = remoteComputerName()
  // Searched among the shown entries, so a highlighted file that is filtered out cannot be picked
  // unseen. A highlighted folder is no choice here either.
  const chosenFile = shown.entries.find(({ kind, name }) => kind === 'file' && name === highlighted)
  // False while nothing is listed yet and also when the listing carries an error. Both rule out
  // choosing the folder or making a new one in it.
  const isReadable = listing !== undefined && listing.error === undefined
  // With `/home` open and `notes` highlighted, choosing a folder selects `/home`, not `notes`
  // inside it. When a file is wanted, the highlighted file is joined to the open path, and without
  // one nothing is selected.
  const selected = withFiles ? chosenFile && joinPath(path, chosenFile.name) : isReadable ? path : undefined
  // One problem shows at a time. What was typed comes first, then a failure of the browser itself,
  // then what the listing has to say.
  const problem = typedError
    ? listingErrorText(t, typedError.listing, { mode, remote })
    : (browser.error?.message ?? (listing && listingErrorText(t, listing, { mode, remote })))

  // A folder is entered, even when folders are what is being chosen; picking one takes the main
  // button. A file is picked at once, and an entry of any other kind does nothing.
  function openEntry({ kind, name }: PickerEntry): void {
    if (kind === 'folder') open(joinPath(path, name))
    else if (kind === 'file') onPick(joinPath(path, name))
  }
  // Blank text counts as nothing typed, so the selection is taken, if there is one.
  async function confirm(): Promise<void> {
    if (typed === null || typed.trim() === '') return selected === undefined ? undefined : onPick(selected)
    const found = await browser.goTo(typed)
    // The typed text stays in the field, so that it can be corrected.
    if (found === undefined) return
    // Cleared before the kinds are compared: a path of the other kind has still moved the browser,
    // and the dialog goes on from there. With a file wanted, a typed folder gives `false === true`
    // and is opened without being picked.
    setTyped(null)
    // A folder is only on the way to a file.
    if (found.isFile === withFiles) onPick(found.path)
  }
  // Hears keys from the whole dialog. Alt with the up arrow works anywhere, but `/` and `~` start
  // a path only when the list itself has the focus; otherwise they could not be typed into a field
  // such as the one for a new folder's name.
  function onKeyDown(event: KeyboardEvent): void {
    if (event.altKey && event.key === 'ArrowUp') up()
    else if (typed === null && event.target === list.current && /^[/~]$/.test(event.key)) setTyped(event.key)
    else return
    // Reached only for keys that were handled. The character is already the start of `typed`, so
    // the browser must not enter it once more.
    event.preventDefault()
  }
  const focusList = () => list.current?.focus()
  const isListed = listing !== undefined
  // Depends on whether there is a listing, not on which one. A new listing that directly replaces
  // another therefore leaves the focus alone, for instance in the path field.
  useEffect(() => {
    if (isListed) list.current?.focus()
  }, [isListed])

  return (
    <Dialog open onOpenChange={(next) => !next && onCancel()}>
      <DialogContent
        className={styles.dialog}
        onKeyDown={onKeyDown}
        // The list takes the focus once it is there.
        onOpenAutoFocus={(event) => {
          // Keeps the dialog from focusing its first control. The dialog element takes the focus
          // instead, so that keys reach `onKeyDown` before there is a list.
          event.preventDefault()
          if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus()
        }}
      >
        <DialogHeader>
          <DialogTitle>
            {title ?? t(withFiles ? 'directoryPicker.titleFile' : 'directoryPicker.titleFolder')}
          </DialogTitle>
          <DialogDescription>
            {isOnBackEndsComputer() ? (
              t('directoryPicker.browsingLocal')
            ) : remote ? (
              <>
                {t('directoryPicker.browsingRemote')} <em>{remote}</em>
              </>
            ) : (
              t('directoryPicker.browsingRemoteFiles')
            )}
          </DialogDescription>
        </DialogHeader>
        <PathBar
          browser={browser}
          typed={typed}
          withFiles={withFiles}
          onSuggesting={setSuggesting}
          onType={(text) => {
            setTyped(text)
            // Text is still being typed. Null means that the field was left: its error no longer
            // applies, and the list takes the focus back.
            if (text !== null) return
            browser.clearTypedError()
            focusList()
          }}
        />
        {problem && (
          <p role="alert" className={styles.error}>
            {problem}{' '}
            {typedError?.suggestion && (
              <>
                {t('directoryPicker.didYouMeanPrefix')}{' '}
                <button
                  type="button"
                  className={styles.link}
                  onClick={() => void browser.goTo(typedError.suggestion!).then(() => setTyped(null))}
                >
                  {typedError.suggestion}
                </button>
                {t('directoryPicker.didYouMeanSuffix')}
              </>
            )}
          </p>
        )}
        {browser.isClosest && <p className={styles.hint}>{t('directoryPicker.closestFolder')}</p>}
        <div className={styles.body}>
          {listing ? (
            <EntryList
              ref={list}
              entries={shown.entries}
              highlighted={highlighted}
              onHighlight={highlight}
              onOpen={openEntry}
              onUp={listing.parent ? up : undefined}
            />
          ) : (
            !problem && <LoadingStatus label={t('common.loading')} />
          )}
          {isReadable && shown.entries.length === 0 && (
            <EmptyFolder shown={shown} withFiles={withFiles} onShowHidden={() => setWithHidden(true)} />
          )}
        </div>
        {listing?.truncated && (
          <p className={styles.hint}>{t('directoryPicker.truncated', { count: listing.entries.length })}</p>
        )}
        <div className={styles.tools}>
          {isNaming ? (
            <NewFolderForm
              parent={path}
              names={(listing?.entries ?? []).map(({ name }) => name)}
              onClose={() => {
                setNaming(false)
                // The form goes away along with the focus inside it, so the list has to take it
                // for the keys to keep working.
                focusList()
              }}
              onCreated={(parent, name) => {
                setNaming(false)
                // The person may have moved on while the folder was being made. Its name would
                // then mean nothing in the folder that is open now, or would mark another entry.
                if (parent !== path) return
                highlight(name)
                focusList()
              }}
            />
          ) : (
            <>
              <Button
                size="sm"
                variant="ghost"
                aria-disabled={!isReadable}
                onClick={() => isReadable && setNaming(true)}
              >
                <FolderPlus aria-hidden />
                {t('directoryPicker.newFolder')}
              </Button>
              <HiddenToggle isOn={withHidden} withFiles={withFiles} onChange={setWithHidden} />
              {withFiles && takesUploads && (
                <>
                  <Button size="sm" variant="ghost" onClick={() => upload.current?.click()}>
                    <Upload aria-hidden />
                    {t('directoryPicker.uploadFromComputer')}
                  </Button>
                  <input
                    ref={upload}
                    type="file"
                    multiple
                    hidden
                    onChange={({ currentTarget: { files } }) => files?.length && onUpload([...files])}
                  />
                </>
              )}
              <KeyHints mode={typed === null ? 'list' : isSuggesting ? 'suggestions' : 'path'} />
            </>
          )}
        </div>
        <div className={styles.footer}>
          <SelectedPath path={selected} isBroken={typedError !== null} withFiles={withFiles} />
          <Button onClick={onCancel}>{t('common.cancel')}</Button>
          <Button
            variant="primary"
            aria-disabled={typedError !== null || (selected === undefined && !typed)}
            onClick={() => typedError === null && void confirm()}
          >
            {t(withFiles ? 'directoryPicker.selectFile' : 'directoryPicker.selectFolder')}
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  )
}

interface EmptyFolderProps {
  shown: ShownEntries
  withFiles: boolean
  onShowHidden: () => void
}

/**
 * Stands in for an empty list. When hidden entries are the reason, it says so and offers to show
 * them, by the same state that `HiddenToggle` switches.
 */
function EmptyFolder({ shown: { hiddenCount }, withFiles, onShowHidden }: EmptyFolderProps) {
  const t = useTranslation()
  if (hiddenCount === 0) {
    const text = withFiles ? 'directoryPicker.noFilesOrSubfolders' : 'directoryPicker.noSubfolders'
    return <p className={styles.empty}>{t(text)}</p>
  }
  return (
    <p className={styles.empty}>
      {t(withFiles ? 'directoryPicker.onlyHiddenItems' : 'directoryPicker.onlyHiddenFolders')}{' '}
      <button type="button" className={styles.link} onClick={onShowHidden}>
        {t('directoryPicker.showThem')}
      </button>
    </p>
  )
}

interface HiddenToggleProps {
  isOn: boolean
  withFiles: boolean
  onChange: (isOn: boolean) => void
}

/**
 * Holds no state of its own: a press reports the opposite of `isOn`, and the new value comes back
 * as a prop.
 */
function HiddenToggle({ isOn, withFiles, onChange }: HiddenToggleProps) {
  const t = useTranslation()
  const things = withFiles ? 'Items' : 'Folders'
  return (
    <IconButton
      label={t(`directoryPicker.${isOn ? 'hide' : 'show'}Hidden${things}`)}
      aria-pressed={isOn}
      onClick={() => onChange(!isOn)}
    >
      {isOn ? <EyeOff aria-hidden /> : <Eye aria-hidden />}
    </IconButton>
  )
}

interface SelectedPathProps {
  /**
   * Undefined while there is nothing that could be chosen.
   */
  path: string | undefined
  /** What is typed leads nowhere. */
  isBroken: boolean
  withFiles: boolean
}

/** What the main button takes. */
function SelectedPath({ path, isBroken, withFiles }: SelectedPathProps) {
  const t = useTranslation()
  // `copied` swaps the path for a short confirmation. A screen reader is told separately, and only
  // when the copy succeeded.
  const { copied, copy } = useCopiedFlag()
  // Comes before the path, because the last selection still exists while the typed text is wrong,
  // and showing it would suggest that it can be taken.
  if (isBroken) return <p className={styles.selected}>{t('directoryPicker.fixPathToContinue')}</p>
  if (path === undefined) {
    // Without a file the paragraph says so. For folders it stays empty but is still drawn.
    return <p className={styles.selected}>{withFiles && t('directoryPicker.noFileSelected')}</p>
  }
  return (
    <p className={styles.selected}>
      {t('directoryPicker.selects')}{' '}
      <button
        type="button"
        title={t('directoryPicker.clickToCopy')}
        onClick={() => void copy(path).then((isCopied) => isCopied && announceText(t('directoryPicker.pathCopied')))}
      >
        {copied ? t('directoryPicker.pathCopied') : path}
      </button>
    </p>
  )
}
