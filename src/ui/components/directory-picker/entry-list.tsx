/*
 * Draws the content of a folder as a virtualised listbox that holds the focus itself. The
 * highlighted name belongs to the caller; the list turns it into an index, scrolls to it and
 * points aria-activedescendant at it, while keys and clicks send a name or an entry back through
 * the callbacks. Letters typed in quick succession are gathered in a ref, since they change
 * nothing that is drawn, and are matched against the names.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { CornerLeftUp, File, Folder, FolderSymlink } from 'lucide-react'
import { useEffect, useId, useRef, type KeyboardEvent, type Ref } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { iconClass } from '../primitives/icons/icon-class.ts'
import { matchTypeAhead, type PickerEntry } from './entries.ts'
import styles from './directory-picker.module.css'

/**
 * Rows are placed by this number without being measured, and PageUp and PageDown count by it, so
 * it has to agree with the height that the styles give a row.
 */
const rowHeight = 28
const typeAheadMs = 1000

interface EntryListProps {
  ref: Ref<HTMLDivElement>
  entries: readonly PickerEntry[]
  highlighted: string | null
  onHighlight: (name: string | null) => void
  /** Opens a folder, or chooses a file. */
  onOpen: (entry: PickerEntry) => void
  /** Nothing at a root. */
  onUp: (() => void) | undefined
}

/** What stands in a folder, by keys and letters alone too. */
export function EntryList({ ref, entries, highlighted, onHighlight, onOpen, onUp }: EntryListProps) {
  const t = useTranslation()
  const id = useId()
  const box = useRef<HTMLDivElement>(null)
  const typeAhead = useRef({ text: '', at: 0 })
  // oxlint-disable-next-line react/incompatible-library -- no React compiler is configured
  const { getTotalSize, getVirtualItems, scrollToIndex } = useVirtualizer({
    count: entries.length,
    getScrollElement: () => box.current,
    estimateSize: () => rowHeight,
    getItemKey: (index) => entries[index]!.name,
    overscan: 10,
  })
  // This is -1 when nothing is highlighted and also when the name isn't among the entries.
  const current = entries.findIndex(({ name }) => name === highlighted)
  useEffect(() => {
    if (current >= 0) scrollToIndex(current)
  }, [current, scrollToIndex])

  function onKeyDown(event: KeyboardEvent): void {
    const { key } = event
    if (event.nativeEvent.isComposing || event.ctrlKey || event.metaKey || event.altKey) return
    const last = entries.length - 1
    // A page is one row less than fits, so one row of the old view stays in sight: 280 pixels hold
    // 10 rows and move by 9. A very low box still moves by one.
    const page = Math.max(1, Math.floor((box.current?.clientHeight ?? 0) / rowHeight) - 1)
    // Targets may lie outside the list and are clamped where they are used. With nothing
    // highlighted, ArrowDown goes from -1 to 0, while ArrowUp needs its own case to start at the
    // end. In an empty list the clamp gives -1, and the highlight becomes null.
    const moves: Readonly<Record<string, number>> = {
      ArrowDown: current + 1,
      ArrowUp: current < 0 ? last : current - 1,
      PageDown: current + page,
      PageUp: current - page,
      Home: 0,
      End: last,
    }
    const now = Date.now()
    const isFresh = now - typeAhead.current.at <= typeAheadMs
    const typed = isFresh ? typeAhead.current.text : ''

    // Backspace shortens a text that is still fresh; with none left it goes up a folder. Slash and
    // space stay out of the search and leave below without preventDefault, so handlers further out
    // can use them.
    if (key === 'Backspace' && typed !== '') find(typed.slice(0, -1), now)
    else if (key.length === 1 && key !== '/' && key !== ' ') find(typed + key, now)
    else {
      typeAhead.current = { text: '', at: 0 }
      if (key === 'Backspace') onUp?.()
      else if (key === 'Enter' && entries[current]) onOpen(entries[current])
      else if (moves[key] === undefined) return
      else onHighlight(entries[Math.min(last, Math.max(0, moves[key]))]?.name ?? null)
    }
    event.preventDefault()
  }
  function find(text: string, at: number): void {
    typeAhead.current = { text, at }
    const names = entries.map(({ name }) => name)
    // Once the last letter is taken back there is nothing to match, and the highlight stays where
    // it is.
    const match = text === '' ? undefined : matchTypeAhead(names, text, highlighted)
    if (match !== undefined) onHighlight(match)
  }

  return (
    <div ref={box} className={styles.scroller}>
      {onUp && (
        <button type="button" tabIndex={-1} className={mergeClassNames(styles.row, styles.upRow)} onClick={onUp}>
          <CornerLeftUp aria-hidden className={iconClass()} />
          {t('directoryPicker.upRow')}
        </button>
      )}
      <div
        ref={ref}
        role="listbox"
        tabIndex={0}
        aria-label={t('directoryPicker.listLabel')}
        aria-activedescendant={current < 0 ? undefined : `${id}-${current}`}
        className={styles.rows}
        style={{ height: getTotalSize() }}
        onKeyDown={onKeyDown}
      >
        {getVirtualItems().map(({ index, key, start }) => {
          const entry = entries[index]!
          const isBarred = entry.kind === 'unsupported'
          const Icon = entry.kind === 'file' ? File : entry.isLink ? FolderSymlink : Folder
          return (
            <div
              key={key}
              id={`${id}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === current}
              aria-disabled={isBarred}
              className={mergeClassNames(styles.row, styles.entry)}
              style={{ transform: `translateY(${start}px)` }}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => {
                onHighlight(entry.name)
                if (entry.kind === 'folder') onOpen(entry)
              }}
              onDoubleClick={() => entry.kind === 'file' && onOpen(entry)}
            >
              <Icon aria-hidden className={iconClass()} />
              <span className={styles.name}>{entry.name}</span>
              {entry.isLink && (
                <small>{t(isBarred ? 'directoryPicker.symlinkUnsupported' : 'directoryPicker.symlink')}</small>
              )}
            </div>
          )
        })}
      </div>
    </div>
  )
}
