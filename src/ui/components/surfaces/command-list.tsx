import { Search } from 'lucide-react'
import {
  createContext,
  use,
  useCallback,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
} from 'react'
import { foldLetters } from '#common/text/fold-letters.ts'
import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './command-list.module.css'

interface CommandList {
  search: string
  setSearch: (search: string) => void
  /** The id of the highlighted item. */
  selected: string | undefined
  select: (id: string) => void
  listId: string
  isFiltering: boolean
}

const CommandListContext = createContext<CommandList | null>(null)

function useCommandList(): CommandList {
  const list = use(CommandListContext)
  if (!list) throw new Error('The parts of a command list stand in a CommandList')
  return list
}

/** `moved` by the person, back at the first item after another search, or there because the one before is `gone`. */
export type HighlightCause = 'moved' | 'reset' | 'gone'

export interface CommandListProps extends ComponentProps<'div'> {
  /** The caller passes only what fits the search. */
  filtersItself?: boolean
  /** Another one leads back to the first item. Nothing else takes the highlight from an item that is still there. */
  resetKey?: string
  onHighlight?: (itemId: string | undefined, cause: HighlightCause) => void
}

/**
 * A search field that keeps the focus, and the items that fit it: arrow keys move the highlight, Enter chooses.
 *
 * <CommandList><CommandInput /><CommandItems aria-label="…"><CommandItem onSelect={…}>main</CommandItem></CommandItems></CommandList>
 */
export function CommandList({
  filtersItself = false,
  resetKey,
  onHighlight,
  onKeyDown,
  children,
  ...props
}: CommandListProps) {
  const listId = useId()
  const root = useRef<HTMLDivElement>(null)
  const shownKey = useRef(resetKey)
  /** The item with the cursor went. This holds also while the list is empty in between. */
  const hasLostItem = useRef(false)
  const mustScrollToFirst = useRef(false)
  const [search, setSearch] = useState('')
  const [selected, setSelected] = useState<string>()
  const select = useCallback(
    (id: string) => {
      hasLostItem.current = false
      setSelected(id)
      onHighlight?.(id, 'moved')
    },
    [onHighlight],
  )

  const listItems = () => [...(root.current?.querySelectorAll<HTMLElement>(choosableItem) ?? [])]
  const findSelected = (items: readonly HTMLElement[]) => items.findIndex(({ id }) => id === selected)

  // What is highlighted may be filtered out, or gone. Which item comes first instead, only the document knows.
  const followItems = useEffectEvent(() => {
    const items = listItems()
    const isReset = shownKey.current !== resetKey
    shownKey.current = resetKey
    const first = items[0]?.id
    if (first === selected || (!isReset && findSelected(items) >= 0)) return
    setSelected(first)
    hasLostItem.current = !isReset && (hasLostItem.current || selected !== undefined)
    mustScrollToFirst.current = first !== undefined
    onHighlight?.(first, hasLostItem.current ? 'gone' : 'reset')
  })
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- any render may take an item away; the second run changes nothing
  useLayoutEffect(() => followItems())
  // Items that follow data of their own change without a render of the list.
  useEffect(() => {
    const observer = new MutationObserver(() => followItems())
    observer.observe(root.current!, { childList: true, subtree: true })
    return () => observer.disconnect()
  }, [])
  // Only now that the highlight is drawn: a scroll lays the page out, which would have to be done again.
  useLayoutEffect(() => {
    if (mustScrollToFirst.current) listItems()[0]?.scrollIntoView({ block: 'nearest' })
    mustScrollToFirst.current = false
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- `listItems` reads the document
  }, [selected])

  const move = (event: KeyboardEvent<HTMLDivElement>) => {
    onKeyDown?.(event)
    if (event.defaultPrevented || event.nativeEvent.isComposing) return
    const items = listItems()
    const current = findSelected(items)
    const last = items.length - 1
    if (event.key === 'Enter') items[current]?.click()
    else {
      const next = { ArrowDown: current < last ? current + 1 : 0, ArrowUp: current > 0 ? current - 1 : last }[event.key]
      if (next === undefined) return
      const item = items[next]
      if (item) select(item.id)
      item?.scrollIntoView({ block: 'nearest' })
    }
    event.preventDefault()
  }

  const list = useMemo<CommandList>(
    () => ({ search, setSearch, selected, select, listId, isFiltering: !filtersItself }),
    [search, selected, select, listId, filtersItself],
  )
  return (
    <CommandListContext value={list}>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys come from the search field in it */}
      <div data-slot="command" {...props} ref={root} onKeyDown={move}>
        {children}
      </div>
    </CommandListContext>
  )
}

const choosableItem = '[data-slot="command-item"]:not([aria-disabled="true"])'

/** The list itself, for all items. */
export const CommandItems = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="command-list"
    role="listbox"
    id={useCommandList().listId}
    {...props}
    className={mergeClassNames(styles.list, className)}
  />
)

export interface CommandInputProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  leading?: ReactNode
  trailing?: ReactNode
  wrapperClassName?: string
  value?: string
  onValueChange?: (value: string) => void
}

/** Keys that move the cursor in the field. Menus and lists around it would take them for their own. */
const textKeys = new Set(['ArrowLeft', 'ArrowRight', 'Home', 'End', ' '])

const isTextKey = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  textKeys.has(key) || (key.length === 1 && !ctrlKey && !metaKey && !altKey)

export function CommandInput({
  leading,
  trailing,
  wrapperClassName,
  className,
  value,
  onValueChange,
  onKeyDown,
  ...props
}: CommandInputProps) {
  const { search, setSearch, selected, listId } = useCommandList()
  useLayoutEffect(() => {
    if (value !== undefined) setSearch(value)
  }, [value, setSearch])
  return (
    <div data-slot="command-input-wrapper" className={mergeClassNames(styles.inputRow, wrapperClassName)}>
      <Search aria-hidden />
      {leading}
      <input
        data-slot="command-input"
        role="combobox"
        aria-expanded
        aria-autocomplete="list"
        aria-controls={listId}
        aria-activedescendant={selected}
        autoComplete="off"
        spellCheck={false}
        {...props}
        value={value ?? search}
        className={mergeClassNames(styles.input, className)}
        onChange={(event) => {
          setSearch(event.target.value)
          onValueChange?.(event.target.value)
        }}
        onKeyDown={(event) => {
          onKeyDown?.(event)
          if (isTextKey(event)) event.stopPropagation()
        }}
      />
      {trailing}
    </div>
  )
}

export interface CommandItemProps extends Omit<ComponentProps<'div'>, 'onSelect'> {
  /** What the search looks through, when the children aren't a text. */
  value?: string
  disabled?: boolean
  /**
   * Buttons for the pointer at the row's end. An item can't hold a control, so they stand next to it, out of the focus
   * order: what they do needs a key, too.
   */
  controls?: ReactNode
  onSelect?: () => void
}

export function CommandItem({
  value,
  disabled = false,
  controls,
  onSelect,
  className,
  children,
  ...props
}: CommandItemProps) {
  const { search, selected, select, isFiltering } = useCommandList()
  const ownId = useId()
  const id = props.id ?? ownId
  const text = value ?? (typeof children === 'string' ? children : '')
  if (isFiltering && !matchesSearch(text, search)) return null
  const isSelected = selected === id && !disabled
  const highlight = () => !disabled && !isSelected && select(id)
  const item = (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events -- the search field has the focus, and sends Enter here
    <div
      data-slot="command-item"
      role="option"
      {...props}
      id={id}
      aria-selected={isSelected}
      aria-disabled={disabled || undefined}
      className={mergeClassNames(styles.item, className)}
      onPointerMove={highlight}
      onClick={() => !disabled && onSelect?.()}
    >
      {controls ? <div className={styles.content}>{children}</div> : children}
    </div>
  )
  if (!controls) return item
  return (
    <div className={styles.row}>
      {item}
      <div aria-hidden className={styles.controls} onPointerMove={highlight}>
        {controls}
      </div>
    </div>
  )
}

/** Every word of the search stands somewhere in the text. */
export const matchesSearch = (text: string, search: string): boolean => {
  const folded = foldLetters(text)
  return foldLetters(search)
    .split(/\s+/)
    .every((word) => folded.includes(word))
}
