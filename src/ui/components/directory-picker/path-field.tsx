/*
 * Shows the current path as pressable steps, or as a text field with suggestions once the path is
 * being edited. The typed text lives with the caller, and null means that the steps are shown.
 * While typing, the text is split at its last separator: the written folder is listed in the
 * background, and the rest filters that listing. Enter or a click on a suggestion hands the text
 * to the browser's goTo, and the field gives way to the steps when that finds a place.
 */
import { useQuery } from '@tanstack/react-query'
import { ArrowUp, File, Folder, House, Pencil } from 'lucide-react'
import { useId, useRef, useState, type KeyboardEvent } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Input } from '../inputs/text-inputs.tsx'
import { IconButton } from '../primitives/button/icon-button.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { iconClass } from '../primitives/icons/icon-class.ts'
import { floatingSurface } from '../primitives/layers/anchored-layer.tsx'
import { useEscapeWithin } from '../primitives/layers/use-escape-within.ts'
import { listEntries, type PickerEntry } from './entries.ts'
import { joinPath, pathSteps, resolveTyped, separatorOf, splitTyped } from './picker-paths.ts'
import { listingQuery, type DirectoryBrowser } from './use-directory-browser.ts'
import styles from './directory-picker.module.css'

const maxSuggestions = 8

interface PathBarProps {
  browser: DirectoryBrowser
  /** What is being typed; null while the path is only shown. */
  typed: string | null
  onType: (text: string | null) => void
  withFiles: boolean
  onSuggesting: (isSuggesting: boolean) => void
}

/** Where the picker is. Each folder on the way can be pressed, and the whole path be typed. */
export function PathBar(props: PathBarProps) {
  const { browser, typed, onType } = props
  const t = useTranslation()
  // The pencil starts the text with a separator at its end, '/home/ada' becoming '/home/ada/', so
  // the suggestions begin with what stands in that folder. At a root the up button is marked
  // disabled but can still be pressed; up itself does nothing without a parent.
  const { listing, open, path, up } = browser
  return (
    <div className={styles.pathBar}>
      <IconButton
        label={t('directoryPicker.up')}
        aria-disabled={!listing?.parent}
        aria-keyshortcuts="Alt+ArrowUp"
        onClick={up}
      >
        <ArrowUp aria-hidden />
      </IconButton>
      <IconButton label={t('directoryPicker.homeDirectory')} onClick={() => open('')}>
        <House aria-hidden />
      </IconButton>
      {typed === null ? (
        <>
          <nav aria-label={t('directoryPicker.pathLabel')} className={styles.steps}>
            {path !== '' &&
              pathSteps(path).map((step) => (
                <button
                  key={step.path}
                  type="button"
                  aria-current={step.path === path ? 'location' : undefined}
                  onClick={() => open(step.path)}
                >
                  {step.name}
                </button>
              ))}
          </nav>
          <IconButton
            label={t('directoryPicker.editPath')}
            onClick={() => onType(path === '' ? '' : joinPath(path, ''))}
          >
            <Pencil aria-hidden />
          </IconButton>
        </>
      ) : (
        <PathField {...props} typed={typed} />
      )}
    </div>
  )
}

function PathField({ browser, typed, onType, withFiles, onSuggesting }: PathBarProps & { typed: string }) {
  const t = useTranslation()
  const listId = useId()
  const box = useRef<HTMLDivElement>(null)
  const [isOpen, setOpenState] = useState(true)
  // An index into the suggestions; -1 means that none is chosen and Enter takes the text as typed.
  const [active, setActive] = useState(-1)
  const { goTo } = browser
  const suggestions = useSuggestions(typed, browser.path, withFiles)
  const isShown = isOpen && suggestions.length > 0
  // '/home/ada/pl' gives the folder '/home/ada/' and the begun name 'pl'. A text without a
  // separator has an empty folder.
  const { begun, folder } = splitTyped(typed)

  // The caller is told along with the local state, so both have to change through here.
  function setOpen(next: boolean): void {
    setOpenState(next)
    onSuggesting(next)
  }
  // Escape works in two steps: it closes the suggestions first, and with none on screen it leaves
  // the field.
  useEscapeWithin(box, () => (isShown ? setOpen(false) : onType(null)))
  // A new text makes the old error and the chosen index stale, since the same index could now mean
  // another name.
  function write(text: string): void {
    onType(text)
    browser.clearTypedError()
    setActive(-1)
    setOpen(true)
  }
  // A completed folder ends in a separator, so its own content is suggested next: '/home/ad'
  // becomes '/home/ada/'. With no folder written yet, the separator follows the style of the shown
  // path.
  const complete = ({ kind, name }: PickerEntry) => {
    write(folder + name + (kind === 'folder' ? separatorOf(folder || browser.path) : ''))
  }
  async function go(text: string): Promise<void> {
    setOpen(false)
    // On undefined the field stays open with its text, so a mistyped path can be corrected.
    if ((await goTo(text)) !== undefined) onType(null)
  }
  function onKeyDown(event: KeyboardEvent<HTMLInputElement>): void {
    // While an input method is composing, Enter and the arrows belong to it. Combinations with
    // Alt, such as the shortcut for going up, are left to others.
    if (event.nativeEvent.isComposing || event.altKey || event.ctrlKey || event.metaKey) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    // Arrows wrap around at both ends: with 3 suggestions, ArrowUp from 0 gives (0 - 1 + 3) % 3 =
    // 2. While the list is closed, the first press just opens it. Tab without a choice completes
    // the first suggestion, and with no list on screen it moves the focus as usual.
    const chosen = isShown ? suggestions[active] : undefined
    if (step) {
      if (!isShown) setOpen(true)
      else if (active < 0) setActive(step > 0 ? 0 : suggestions.length - 1)
      else setActive((active + step + suggestions.length) % suggestions.length)
    } else if (event.key === 'Tab' && !event.shiftKey && isShown) complete(chosen ?? suggestions[0]!)
    else if (event.key === 'Enter') void go(chosen ? folder + chosen.name : typed)
    else return
    event.preventDefault()
  }
  return (
    <div ref={box} className={styles.pathField}>
      <Input
        size="sm"
        role="combobox"
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- it takes the place of what was pressed
        autoFocus
        autoComplete="off"
        spellCheck={false}
        aria-label={t('directoryPicker.pathLabel')}
        aria-expanded={isShown}
        aria-controls={listId}
        aria-autocomplete="list"
        aria-activedescendant={isShown && active >= 0 ? `${listId}-${active}` : undefined}
        status={browser.typedError ? 'error' : undefined}
        placeholder={t('directoryPicker.pathPlaceholder')}
        value={typed}
        onChange={(event) => write(event.currentTarget.value)}
        onKeyDown={onKeyDown}
        onBlur={() => setOpen(false)}
      />
      {isShown && (
        <div
          id={listId}
          role="listbox"
          aria-label={t('directoryPicker.suggestionsLabel')}
          className={mergeClassNames(floatingSurface, styles.suggestions)}
        >
          {suggestions.map((entry, place) => {
            const Icon = entry.kind === 'file' ? File : Folder
            // A press on a row must not take the focus from the input, because the blur would
            // close the list before the click arrives.
            return (
              <div
                key={entry.name}
                id={`${listId}-${place}`}
                role="option"
                tabIndex={-1}
                aria-selected={place === active}
                className={styles.row}
                onMouseDown={(event) => event.preventDefault()}
                onClick={() => void go(folder + entry.name)}
              >
                <Icon aria-hidden className={iconClass()} />
                <span className={styles.name}>
                  <b>{entry.name.slice(0, begun.length)}</b>
                  {entry.name.slice(begun.length)}
                </span>
              </div>
            )
          })}
        </div>
      )}
    </div>
  )
}

/** What stands in the folder that is written already, and begins with what follows it. */
function useSuggestions(typed: string, path: string, withFiles: boolean): readonly PickerEntry[] {
  const { begun, folder } = splitTyped(typed)
  // A relative folder is resolved against the shown path, and an empty one means the shown path
  // itself. Until that path is known there is nothing to resolve against, so the query waits.
  const { data } = useQuery({
    ...listingQuery(useBackendClient(), folder === '' ? path : resolveTyped(folder, path)),
    enabled: path !== '',
  })
  // Hidden entries are offered once the begun name starts with a dot.
  const { entries } = listEntries(data?.entries ?? [], { withFiles, withHidden: begun.startsWith('.') })
  const start = begun.toLocaleLowerCase()
  // Folders come first in the entries, so the cut at the end drops files before folders.
  return entries
    .filter(({ kind, name }) => kind !== 'unsupported' && name.toLocaleLowerCase().startsWith(start))
    .slice(0, maxSuggestions)
}
