/*
 * Draws the files of a scope as rows, in a list or a tree, and handles keys, clicks, focus and
 * revealing. Files and folder facts become a tree, the tree becomes `rows`, and the virtualizer
 * picks the part to draw; an index into `rows` is what keys, events and scrolling share. The
 * active row is kept by id and index, so it can be found again when `rows` change. Focus and
 * reveals are noted in refs first and carried out by effects, since the row in question may be
 * drawn some renders later.
 */
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import {
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
} from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import type { ListSelectionAction } from '#ui/foundation/helpers/list-selection.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SectionedContextMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import { buildTree, flattenTree, type DirectoryNode, type FolderFacts, type VisibleRow } from '../model/build-tree.ts'
import { summarizeFolders } from '../model/folder-summaries.ts'
import { placeFoldersInList } from '../model/listed-folders.ts'
import { planReveal } from '../model/reveal.ts'
import { guardTouchClicks } from '../model/touch-click-guard.ts'
import { createTypeAhead } from '../model/type-ahead.ts'
import type { FolderExpansion } from './folder-expansion.ts'
import styles from './tree.module.css'
import type { RowParts, RowTarget, TreeFile } from './tree-file.ts'
import { TreeRow } from './tree-row.tsx'

export interface RevealOptions {
  focus?: boolean
  /** Opens the folder that the path names. */
  expand?: boolean
  /** False leaves the list where it is. */
  scroll?: boolean
}

export interface ChangedFilesTreeHandle {
  /** A folder's path ends in a slash. Answers false when it gave up. */
  revealPath: (path: string, options?: RevealOptions) => boolean
  /** Answers whether it could take the focus. */
  focus: () => boolean
  /** The files as they are listed. */
  order: () => readonly FileKey[]
}

export interface ChangedFilesTreeProps {
  label: string
  layout: 'flat' | 'tree'
  files: readonly TreeFile[]
  /** Folders that are more than what their files tell. */
  folders?: readonly FolderFacts[]
  /** Files that are known by name only. */
  loadingPaths?: readonly string[]
  expansion: FolderExpansion
  selection: readonly FileKey[]
  select: (action: ListSelectionAction<FileKey>) => void
  /** Opens a file, by Enter, Space or a plain click. */
  onOpen: (key: FileKey) => void
  /** Asks for the files of a folder that is listed on demand, again after a failure. */
  onShowFolder: (path: string) => void
  parts: RowParts
  /** Answers whether the key was meant for the rows. */
  onRowKey?: ((event: KeyboardEvent, row: RowTarget | undefined) => boolean) | undefined
  menuOf?: ((row: RowTarget) => readonly MenuSection[]) | undefined
  onVisibleFiles?: ((paths: readonly string[]) => void) | undefined
  onHoverFile?: ((path: string) => void) | undefined
  ref?: Ref<ChangedFilesTreeHandle>
}

const rowPx = 28
/** For fingers. */
const compactRowPx = 40

/**
 * One shared array serves as the default. A new one at each render would change the dependencies
 * below and build the tree anew every time.
 */
const noFolders: readonly FolderFacts[] = []
const noMenu: readonly MenuSection[] = []
/**
 * The same path may stand in two sections, so both parts count. A path can't hold the null
 * character, which keeps the two apart.
 */
const keyOfFile = ({ path, section }: FileKey) => `${section}\0${path}`

/** The files of a scope, as a list or as a tree of folders. Only the rows on screen are drawn, however many there are. */
export function ChangedFilesTree(props: ChangedFilesTreeProps) {
  const { label, layout, files, folders = noFolders, loadingPaths, expansion, selection, select, parts } = props
  const t = useTranslation()
  const scroller = useRef<HTMLDivElement>(null)
  const heightPx = useCompactLayout() ? compactRowPx : rowPx
  const isTree = layout === 'tree'

  // Rows find their file by path alone, so where two files share a path, the later one is used.
  const byPath = useMemo(() => new Map(files.map((file) => [file.key.path, file])), [files])
  const tree = useMemo(() => buildTree(byPath.keys(), folders), [byPath, folders])
  const summaries = useMemo(
    () =>
      summarizeFolders(
        tree,
        files.map(({ key, ...file }) => ({ ...file, path: key.path })),
      ),
    [tree, files],
  )
  const rows = useMemo(
    () => (isTree ? flattenTree(tree.roots, (node) => isOpen(node, expansion)) : listRows(files, folders, tree)),
    [isTree, tree, expansion, files, folders],
  )
  const selected = useMemo(() => new Set(selection.map(keyOfFile)), [selection])
  // Follows the first selected file alone. It is null when nothing is selected, when the path has
  // no node, or when the file stands at the top level.
  const litFolder = (selection[0] && tree.nodes.get(selection[0].path)?.parent) ?? null

  const [menu, setMenu] = useState(noMenu)
  // Set by a key on a row, and cleared by a click or a move of the pointer. It changes nothing but
  // a class name.
  const [isKeyboard, setKeyboard] = useState(false)
  /** The row that has the focus, or had it last. */
  const [active, setActive] = useState<{ id: string; index: number }>()
  // A wish that outlives renders: the row to focus may not be drawn yet, and a focus call can't
  // wait for it by itself.
  const wantsFocus = useRef(false)
  /** The row, or what is in it, that has the focus now. */
  const focused = useRef<Element>(null)
  // The index that was kept is tried first, which spares a search through thousands of rows while
  // nothing has moved. Then the row is searched by id, and after that the first selected file. If
  // both are gone the old index stays, cut to the last row: with `b.ts` gone from `a.ts b.ts
  // c.ts`, index 1 now means `c.ts`. Without rows the result is 0, so it may point at nothing.
  const activeIndex = useMemo(() => {
    if (active && rows[active.index]?.node.id === active.id) return active.index
    const found = active ? rows.findIndex(({ node }) => node.id === active.id) : -1
    if (found >= 0) return found
    const [first] = selection
    const chosen = first ? rows.findIndex(({ node }) => node.kind === 'file' && node.id === first.path) : -1
    return Math.max(0, active && chosen < 0 ? Math.min(active.index, rows.length - 1) : chosen)
  }, [active, rows, selection])

  // oxlint-disable-next-line react/incompatible-library -- no React compiler is configured
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => heightPx,
    overscan: 10,
    // A row that goes while it has the focus takes the focus with it.
    rangeExtractor(range) {
      const drawn = defaultRangeExtractor(range)
      // Without rows `activeIndex` is 0, and adding it would ask for a row that doesn't exist.
      if (activeIndex >= rows.length || drawn.includes(activeIndex)) return drawn
      // The active row may lie above or below the range, and sorting keeps the rows in the page in
      // the order of the list.
      return [...drawn, activeIndex].sort((one, other) => one - other)
    },
  })
  // It keeps the heights that it has asked for once.
  useLayoutEffect(() => virtualizer.measure(), [virtualizer, heightPx])
  const items = virtualizer.getVirtualItems()

  // Undefined for a row that tells an outcome, and for an index outside `rows`, such as the -1
  // that `indexOf` gives for blank space.
  const targetAt = (index: number): RowTarget | undefined => {
    const node = rows[index]?.node
    if (node?.kind === 'directory') return { kind: 'folder', path: node.id, node }
    const file = node?.kind === 'file' ? byPath.get(node.id) : undefined
    return file && { kind: 'file', path: file.key.path, file }
  }
  // Files in closed folders have no row, so they are missing here, and a Shift range or select-all
  // passes them by.
  const order = () =>
    rows.flatMap(({ node }) => {
      const file = node.kind === 'file' ? byPath.get(node.id) : undefined
      return file ? [file.key] : []
    })

  // Setting a new object renders again even if the row was active already, so the effect below
  // gets its chance to focus. Scrolling comes along because a focus call without it would leave
  // the row out of sight.
  function focusRow(index: number, align: 'auto' | 'center' = 'auto') {
    const row = rows[index]
    if (!row) return
    setActive({ id: row.node.id, index })
    wantsFocus.current = true
    virtualizer.scrollToIndex(index, { align })
  }
  // Has no dependency list on purpose: the row can turn up in a later render than the one that
  // wanted it, and the wish stays until then.
  useLayoutEffect(() => {
    // A file that was discarded takes the focus along, and its neighbour gets it.
    if (focused.current?.isConnected === false && !loadingPaths) {
      // An element that has left the page is forgotten here, so that its loss is handled once.
      // While `loadingPaths` is set this waits, as the real rows aren't drawn then.
      focused.current = null
      // Takes the focus just when nobody else has it, so that a dialog or a field that opened
      // meanwhile keeps it.
      if (rows.length > 0 && isFocusLost()) wantsFocus.current = true
    }
    if (!wantsFocus.current) return
    const row = scroller.current?.querySelector<HTMLElement>(`[data-row-index="${activeIndex}"]`)
    if (!row) return
    wantsFocus.current = false
    // `focusRow` has already chosen how to scroll, and the browser's own scrolling would
    // interfere.
    row.focus({ preventScroll: true })
  })

  function setExpanded(index: number, isExpanded: boolean) {
    const node = rows[index]?.node
    if (node?.kind !== 'directory') return
    const { untracked, onDemand } = node
    // Asks for untracked files that aren't shown, and again after a failure. An unloaded folder
    // isn't asked for here; the effect on `folders` does that once it is open.
    if (isExpanded && ((untracked && !untracked.isShown) || onDemand?.state === 'failed')) props.onShowFolder(node.id)
    expansion.setExpanded(node.chain, isExpanded)
  }

  // A file is selected in any case but opened just without modifiers. A folder is toggled when
  // `opens` is set, so moving over it by arrow leaves it as it is. On an outcome row `setExpanded`
  // does nothing. The order is worked out for Shift alone, as it walks through all the rows.
  function activate(index: number, { shift, meta }: { shift: boolean; meta: boolean }, opens: boolean) {
    const target = targetAt(index)
    if (target?.kind === 'file') {
      select({ type: 'activate', key: target.file.key, modifiers: { shift, meta }, order: shift ? order() : [] })
      if (opens && !shift && !meta) props.onOpen(target.file.key)
    } else if (opens) setExpanded(index, !rows[index]?.expanded)
  }

  const reveal = useReveal({ ...props, tree, rows, isTree, focusRow, scrollTo: virtualizer.scrollToIndex })
  // Without a dependency list the handle is made anew at each render, so its functions see the
  // current rows and active index.
  useImperativeHandle(props.ref, () => ({
    revealPath: reveal,
    focus() {
      if (rows.length === 0) return false
      focusRow(activeIndex)
      return true
    },
    order,
  }))

  // Rows that look the same are not drawn again, and keep the function that they got.
  const latestShow = useRef(props.onShowFolder)
  // Layout effects run before the passive effect below, which may call `showFolder`, so that call
  // already gets the newest function.
  useLayoutEffect(() => void (latestShow.current = props.onShowFolder))
  const [showFolder] = useState(() => (path: string) => latestShow.current(path))
  // A folder may be open before its files are known, as when it has come to share the row of one that was opened.
  useEffect(() => {
    for (const { path } of folders) {
      const node = tree.nodes.get(path)
      // Stops asking as soon as the facts say something other than unloaded. A folder that failed
      // is therefore not asked for in a loop, but waits for somebody to open it again.
      if (node?.kind !== 'directory' || node.onDemand?.state !== 'unloaded') continue
      // A folder marked open inside a closed parent can wait. Opening the parent changes
      // `expansion`, and the effect runs again.
      if (expansion.isExpanded(node) && (!node.parent || expansion.isExpanded(node.parent))) showFolder(node.id)
    }
  }, [folders, tree, expansion, showFolder])
  // Kept as state so that the letters typed so far survive the renders that moving the selection
  // causes.
  const [typeAhead] = useState(() =>
    createTypeAhead({
      // The host has seen the key before.
      isHotkey: () => false,
      // Sets the attribute on the element directly, which spares a render at the start and end of
      // typing.
      onTyping: (isTyping) => scroller.current?.toggleAttribute('data-type-ahead', isTyping),
    }),
  )
  useEffect(() => typeAhead.dispose, [typeAhead])
  useEffect(() => (scroller.current ? guardTouchClicks(scroller.current) : undefined), [])

  function onKeyDown(event: KeyboardEvent<HTMLDivElement>) {
    // True for the row itself, not for a button inside it, which bubbles its keys up to here as
    // well.
    const isRow = event.target instanceof HTMLElement && event.target.dataset.rowIndex !== undefined
    // Escape leads from an action back to its row, and goes no further, so that a layer around the
    // list doesn't close on the same press.
    if (!isRow && event.key === 'Escape') {
      event.preventDefault()
      event.stopPropagation()
      return focusRow(activeIndex)
    }
    // Other keys pressed inside a row belong to the control that has the focus, and keys of an
    // input method belong to the text being composed.
    if (!isRow || event.nativeEvent.isComposing) return
    setKeyboard(true)
    const { key, shiftKey: shift, altKey, repeat } = event
    const meta = event.ctrlKey || event.metaKey
    // The host comes before everything below, so its keys win over type-ahead and over movement.
    if (props.onRowKey?.(event, targetAt(activeIndex))) return
    if (meta && !altKey && !shift && key.toLowerCase() === 'a') {
      event.preventDefault()
      return select({ type: 'select-all', keys: order() })
    }
    // Moves the focus and selects, but doesn't open. With Shift held the selection extends to the
    // new row. The index is cut to the rows that exist, so callers may overshoot.
    const moveTo = (index: number, modifiers = { shift, meta }) => {
      const to = Math.min(rows.length - 1, Math.max(0, index))
      focusRow(to)
      activate(to, modifiers, false)
    }
    if (
      typeAhead.handle(event, {
        current: activeIndex,
        count: rows.length,
        nameOf: (index) => rows[index]!.node.name,
        // Shift may be held just to type a capital, so it must not extend the selection here.
        moveTo: (index) => moveTo(index, { shift: false, meta: false }),
      })
    )
      return
    if (altKey || rows.length === 0) return

    const row = rows[activeIndex]!
    // A Space typed within a name has been taken by type-ahead already, so the one that gets here
    // is meant to open.
    if (key === 'Enter' || key === ' ') {
      event.preventDefault()
      // A key that is held down would otherwise open and close a folder over and over.
      if (!repeat) activate(activeIndex, { shift, meta }, true)
      return
    }
    if (isTree && !meta && !shift) {
      // `expanded` is undefined on rows that can't be opened, and ArrowRight then has no effect.
      if (key === 'ArrowRight' && row.expanded !== undefined) {
        event.preventDefault()
        // On an open folder the next row is its first child, unless the folder is empty.
        // `parentIndex` tells the two apart, so the focus doesn't slip to a neighbour.
        if (!row.expanded) setExpanded(activeIndex, true)
        else if (rows[activeIndex + 1]?.parentIndex === activeIndex) focusRow(activeIndex + 1)
        return
      }
      if (key === 'ArrowLeft') {
        event.preventDefault()
        // On `src/a.ts` the first press goes to `src/`, and a second closes it. At the top level
        // `parentIndex` is -1 and nothing happens.
        if (row.expanded) setExpanded(activeIndex, false)
        else if (row.parentIndex >= 0) focusRow(row.parentIndex)
        return
      }
      if (key === '*') {
        event.preventDefault()
        const siblings = rows.filter(({ node }) => node.kind === 'directory' && node.parent === row.node.parent)
        return expansion.setExpanded(
          siblings.map(({ node }) => node.id),
          true,
        )
      }
    }
    // A list 300 px high with rows of 28 px gives a page of 10 rows. At least 1 keeps PageDown
    // moving when the list is lower than a single row.
    const page = Math.max(1, Math.floor((scroller.current?.clientHeight ?? 0) / heightPx))
    // The targets may lie before the first row or behind the last one; `moveTo` brings them back
    // into range.
    const moves: Readonly<Record<string, number>> = {
      ArrowDown: activeIndex + 1,
      ArrowUp: activeIndex - 1,
      PageDown: activeIndex + page,
      PageUp: activeIndex - page,
      Home: 0,
      End: rows.length - 1,
    }
    const to = moves[key]
    // Keys that mean nothing here keep what the browser does with them.
    if (to === undefined) return
    event.preventDefault()
    moveTo(to)
  }

  // Finds the row around an icon or button that was hit. Blank space gives -1, for which `rows`
  // has no entry, so callers stop there.
  const indexOf = (target: EventTarget): number => {
    const row = target instanceof Element ? target.closest<HTMLElement>('[data-row-index]') : null
    return row ? Number(row.dataset.rowIndex) : -1
  }
  function onClick(event: MouseEvent) {
    const index = indexOf(event.target)
    const row = rows[index]
    if (!row) return
    setKeyboard(false)
    setActive({ id: row.node.id, index })
    activate(index, { shift: event.shiftKey, meta: event.ctrlKey || event.metaKey }, true)
  }

  // Holds what is drawn, not strictly what is in sight: the overscan and the active row that was
  // kept are among them.
  const visible = items.flatMap(({ index }) => {
    const node = rows[index]?.node
    return node?.kind === 'file' ? [node.id] : []
  })
  // The array is new at each render, while a text compares by value, so the effect below runs just
  // when the files really change.
  const visibleNames = visible.join('\0')
  const { onVisibleFiles, onHoverFile } = props
  // With no files the split would still give one blank path, so that case is answered by itself.
  useEffect(() => onVisibleFiles?.(visibleNames === '' ? [] : visibleNames.split('\0')), [onVisibleFiles, visibleNames])

  // Stands behind the hooks, because React needs the same hooks in the same order whether files
  // are loading or not.
  if (loadingPaths) return <LoadingRows label={label} paths={loadingPaths} heightPx={heightPx} />
  return (
    <SectionedContextMenu sections={menu}>
      {() => (
        <div
          ref={scroller}
          className={mergeClassNames(styles.scroller, isKeyboard && styles.keyboard)}
          data-changed-files=""
          onContextMenuCapture={(event) => {
            // In the capture phase the sections are set for the row under the pointer before
            // bubbling handlers see the event. Where there is no row or no menu for it, the event
            // is stopped here.
            const target = targetAt(indexOf(event.target))
            if (target && props.menuOf) return setMenu(props.menuOf(target))
            event.stopPropagation()
          }}
          onPointerMove={() => isKeyboard && setKeyboard(false)}
          onPointerOver={({ target }) => {
            // This event also fires when the pointer crosses from one part of a row to another, so
            // the host may hear of the same file several times.
            const over = targetAt(indexOf(target))
            if (over?.kind === 'file') onHoverFile?.(over.path)
          }}
        >
          <div
            role={isTree ? 'tree' : 'listbox'}
            aria-label={label}
            aria-multiselectable
            className={styles.rows}
            style={{ height: virtualizer.getTotalSize() }}
            onKeyDown={onKeyDown}
            onClick={onClick}
            onBlur={() => (focused.current = null)}
            onFocus={({ target }) => {
              // Remembers a button inside a row too, so that the list can tell when the element
              // with the focus was removed along with its row.
              focused.current = target
              const index =
                target instanceof HTMLElement && target.dataset.rowIndex !== undefined ? indexOf(target) : -1
              const row = rows[index]
              // Brings `active` in line when the focus came by another way than `focusRow`, such
              // as Tab. The check spares a render when it is right already.
              if (row && active?.id !== row.node.id) setActive({ id: row.node.id, index })
            }}
          >
            {items.map(({ index, start }) => {
              const row = rows[index]
              const target = targetAt(index)
              if (!row) return null
              const { node } = row
              return (
                <TreeRow
                  key={node.id}
                  row={row}
                  target={target}
                  parts={parts}
                  renderKey={renderKeyOf(row, target, parts, t.locale)}
                  layout={layout}
                  index={index}
                  start={start}
                  height={heightPx}
                  isSelected={target?.kind === 'file' && selected.has(keyOfFile(target.file.key))}
                  isTabStop={index === activeIndex}
                  summary={summaries.get(node.id)}
                  litLevel={litLevelOf(row, litFolder)}
                  onShowFolder={showFolder}
                />
              )
            })}
          </div>
        </div>
      )}
    </SectionedContextMenu>
  )
}

/** A folder whose files are hidden has nothing to open. */
const isOpen = (node: DirectoryNode, { isExpanded }: FolderExpansion) =>
  node.untracked?.isShown !== false && isExpanded(node)

/** The level of the folder that holds the selected file, for the rows in it. */
function litLevelOf({ node, depth }: VisibleRow, litFolder: DirectoryNode | null): number | undefined {
  // Climbs from the row's own folder, one level per step. For a row at depth 2 in `src/lib/` with
  // `src/` lit, it starts at 1 for `src/lib/` and answers 0 for `src/`.
  let level = depth - 1
  for (let folder = node.parent; litFolder && folder; folder = folder.parent, level--) {
    if (folder === litFolder) return level
  }
  return undefined
}

/** All that a row shows, but for its place. */
function renderKeyOf(
  { node, depth, posInSet, setSize, expanded }: VisibleRow,
  target: RowTarget | undefined,
  parts: RowParts,
  locale: string,
) {
  // The folder's facts are objects, which a plain join would turn into the same text whatever they
  // hold, so they go in as JSON.
  const own =
    target?.kind === 'file'
      ? [
          target.file.status,
          target.file.oldPath,
          target.file.additions,
          target.file.deletions,
          target.file.isConflicted,
          target.file.isSymlink,
          target.file.tone,
        ]
      : node.kind === 'directory'
        ? [JSON.stringify([node.untracked, node.onDemand])]
        : []
  const comments = target?.kind === 'file' ? parts.comments?.(target.path) : undefined
  // Something new that a row draws from these sources has to be added here, or a row could keep
  // its old look. Selection, height and position reach the row as props of their own.
  return [
    locale,
    node.name,
    depth,
    posInSet,
    setSize,
    expanded,
    ...own,
    comments?.count,
    comments?.label,
    target && parts.renderKey(target),
  ].join('\0')
}

/** As a list: untracked folders stand among the files. */
function listRows(
  files: readonly TreeFile[],
  folders: readonly FolderFacts[],
  tree: ReturnType<typeof buildTree>,
): VisibleRow[] {
  // Once an untracked folder's files are shown and loaded they have rows themselves, and a row for
  // the folder would repeat them.
  const listed = folders.filter(({ untracked }) => untracked && !(untracked.isShown && untracked.state === 'loaded'))
  const entries = placeFoldersInList(
    files.map((file) => ({ path: file.key.path, file })),
    listed,
  )
  // A list has no levels, so each row has depth 0 and no parent, and its place counts from 1 over
  // files and folders together.
  return entries.flatMap(({ path }, at) => {
    const node = tree.nodes.get(path)
    return node ? [{ node, depth: 0, posInSet: at + 1, setSize: entries.length, parentIndex: -1 }] : []
  })
}

interface RevealParts extends Pick<ChangedFilesTreeProps, 'expansion' | 'onShowFolder'> {
  tree: ReturnType<typeof buildTree>
  rows: readonly VisibleRow[]
  isTree: boolean
  focusRow: (index: number, align?: 'auto' | 'center') => void
  scrollTo: (index: number, options: { align: 'auto' | 'center' }) => void
}

/** Opens the folders on the way to a path. What has to be listed first is waited for. */
function useReveal({ tree, rows, isTree, expansion, onShowFolder, focusRow, scrollTo }: RevealParts) {
  // The request that waits for a listing. `asked` belongs to it, so a tree that changes while the
  // folder is still unloaded doesn't ask twice, but a new request may ask again.
  const pending = useRef<RevealOptions & { path: string; asked: Set<string> }>(null)
  /** A row that is there once the folders above it are open. */
  const landing = useRef<RevealOptions & { id: string }>(null)

  // For `new/deep/x.ts` with `new/` unloaded, the first run opens `new/`, asks for its files and
  // answers true. When the listing changes the tree, the effect runs this again; the file has a
  // node now, so `new/deep/` is opened and the file becomes the landing.
  function attempt(isFirst = false): boolean {
    const request = pending.current
    if (!request) return false
    const plan = planReveal(tree, request.path, request.asked)
    if (plan.kind === 'drop') {
      // Also ends a wait: when the folder has been read and the file isn't in it, later changes of
      // the tree must not bring the request back.
      pending.current = null
      return false
    }
    // Leaves out what is open already, so that `expansion` isn't changed without need.
    const closed = plan.chain.filter((id) => {
      const node = tree.nodes.get(id)
      return node?.kind === 'directory' && !expansion.isExpanded(node)
    })
    if (isTree && closed.length > 0) expansion.setExpanded(closed, true)
    if (plan.kind === 'hold') {
      // Whoever waits sees at least the folder that the path is in.
      if (plan.ask || isFirst) landing.current = { id: plan.folder, ...(request.scroll === false && { scroll: false }) }
      if (plan.ask) {
        // Noted before the call, so that a further attempt finds it whatever the host does in
        // response.
        request.asked.add(plan.folder)
        onShowFolder(plan.folder)
      }
      land()
      return true
    }
    // The target is known from here on, so a change of the tree need not plan again; only the row
    // is still to come.
    pending.current = null
    landing.current = { ...request, id: plan.target }
    if (request.expand) {
      // Opens the target itself, which `chain` doesn't include, and does nothing if the target is
      // a file.
      const node = tree.nodes.get(plan.target)
      if (node?.kind === 'directory' && !expansion.isExpanded(node)) expansion.setExpanded(node.chain, true)
    }
    land()
    return true
  }
  function land() {
    const target = landing.current
    // The row is often missing at first, because folders opened just now show up in a later
    // render. The landing is then kept for the next try.
    const index = target ? rows.findIndex(({ node }) => node.id === target.id) : -1
    if (!target || index < 0) return
    // Cleared before moving, as this runs after each render and would otherwise pull the list back
    // whenever somebody scrolls away.
    landing.current = null
    if (target.focus) focusRow(index, 'center')
    else if (target.scroll !== false) scrollTo(index, { align: 'auto' })
  }
  useEffect(() => {
    attempt()
    // oxlint-disable-next-line react/exhaustive-deps -- a listing that comes is what it waits for
  }, [tree])
  // Runs after each render, since it can't be told beforehand which one brings the row.
  useEffect(land)

  return (path: string, options: RevealOptions = {}) => {
    // Replaces a request that is still waiting, so that an older one can't move the list
    // afterwards.
    pending.current = { ...options, path, asked: new Set() }
    return attempt(true)
  }
}

/** Stand where the files will be, while only their names are known. */
function LoadingRows({
  label,
  paths,
  heightPx,
}: {
  label: string
  paths: readonly string[]
  heightPx: number
}): ReactNode {
  const t = useTranslation()
  const scroller = useRef<HTMLDivElement>(null)
  // oxlint-disable-next-line react/incompatible-library -- no React compiler is configured
  const virtualizer = useVirtualizer({
    count: paths.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => heightPx,
    overscan: 10,
  })
  // The bars get widths from 35 to 74 percent, worked out from the index: 35, 52, 69 and 46 for
  // the first four. They look uneven, yet a row keeps its width from render to render.
  return (
    <div ref={scroller} className={styles.scroller}>
      <div
        role="listbox"
        aria-label={label}
        aria-busy
        className={styles.rows}
        style={{ height: virtualizer.getTotalSize() }}
      >
        {virtualizer.getVirtualItems().map(({ index, start }) => (
          <div
            key={index}
            role="option"
            aria-selected={false}
            aria-disabled
            aria-posinset={index + 1}
            aria-setsize={paths.length}
            aria-label={t('git.changedFilesList.rowLoading', { path: paths[index]! })}
            data-loading-row=""
            className={styles.row}
            style={{ transform: `translateY(${start}px)`, height: heightPx }}
          >
            <span className={styles.bar} style={{ width: `${35 + ((index * 17) % 40)}%` }} />
          </div>
        ))}
      </div>
    </div>
  )
}
