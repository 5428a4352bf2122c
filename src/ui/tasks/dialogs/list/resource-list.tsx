/*
 * Draws one kind of a task's resources as a virtualized grid with a toolbar above it. The given
 * resources are filtered and ordered into rows, and the ids of those rows are what movement,
 * ranges and focus are worked out from. Keys reach the row's handler first, which deals with
 * actions on that row, and then bubble to the grid, which deals with movement and selecting all.
 * Selection, the edited row and the anchor live here, while the current row belongs to the parent.
 * Changes themselves go out through the writes object.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { Archive, X } from 'lucide-react'
import { useId, useRef, useState, type KeyboardEvent, type MouseEvent } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ResourceActionSource } from '#ui/providers/add-dialog/resource-actions.ts'
import type { PendingResourceChanges } from '#ui/providers/add-dialog/use-pending-resource-changes.ts'
import { AddDialogEmptyState } from '#ui/providers/add-dialog/pick-rows.tsx'
import { isPromptNote } from '#ui/tasks/resources/actions/partition-resources.ts'
import { cleanupSuggestions } from './cleanup-suggestions.ts'
import { CleanupSuggestionButton } from './cleanup-suggestion-button.tsx'
import { ResourceListRow } from './resource-list-row.tsx'
import styles from './resource-list.module.css'
import { ArchivedToggle } from './row-parts.tsx'
import { moveInList, rangeBetween, resourceRowKeyAction } from './row-keys.ts'
import type { ResourceWrites } from './use-resource-writes.tsx'
import type { ResourceWriteAnnouncer } from './write-announcer.ts'

/**
 * In pixels. Rows are not measured, so this estimate is their real height: 100 rows give a canvas
 * of 4000 pixels, and the row at index 3 starts at 120.
 */
const rowHeight = 40
/**
 * How many further frames focusRow waits for a row to be drawn, after a first look at once.
 */
const framesToFindRow = 3

interface ResourceListProps {
  label: string
  emptyText: string
  resources: readonly TaskResourceRecord[]
  source: ResourceActionSource
  changes: PendingResourceChanges
  writes: ResourceWrites
  announcer: ResourceWriteAnnouncer
  /** The row that the keys are at, which the preview shows. */
  current: string | undefined
  onCurrentChange: (id: string) => void
  /** Answers how a resource is opened; nothing where it can't be. */
  openerOf: (resource: TaskResourceRecord) => (() => void) | undefined
}

/**
 * Keys and clicks in such a field belong to the text. A checkbox is left out, so keys pressed on
 * it still count for the list.
 */
const isTextField = (target: EventTarget) =>
  target instanceof HTMLElement && target.matches('input:not([type=checkbox]), textarea, [contenteditable]')

/** What a task holds of one kind. All of it can be reached, changed and removed by keyboard. */
export function ResourceList(props: ResourceListProps) {
  const { label, emptyText, resources, source, changes, writes, announcer, current, onCurrentChange, openerOf } = props
  const t = useTranslation()
  const headingId = useId()
  const [showsArchived, showArchived] = useState(false)
  // Ids only, and possibly stale ones: a row that left the list or can't be acted on may still be
  // in here. Act on the narrowed "chosen" below, not on this set.
  const [selected, select] = useState<ReadonlySet<string>>(new Set())
  // One id at most, so beginning to edit a row ends the editing of any other.
  const [editing, edit] = useState<string>()
  /** The row from which a selection reaches: the one that was clicked or gone to last. */
  const anchor = useRef<string>(undefined)
  const box = useRef<HTMLDivElement>(null)

  const archived = resources.filter(({ bindingState }) => bindingState === 'archived')
  // Archived rows go to the end when they are shown. With b archived, a, b, c becomes a, c, b;
  // with the toggle off it becomes a, c.
  const shown = showsArchived ? [...resources.filter((each) => !archived.includes(each)), ...archived] : resources
  const rows = showsArchived ? shown : shown.filter((each) => !archived.includes(each))
  const ids = rows.map(({ id }) => id)
  // Falls back to the first row when the current one is unset or filtered out, so that a list with
  // rows has one to focus. It is undefined only when there are no rows.
  const focusedId = current !== undefined && ids.includes(current) ? current : ids[0]
  // What the toolbar and the marks on rows go by: selected, still listed, live, and not the
  // prompt. Selecting all can therefore take in every id without harm.
  const chosen = rows.filter((each) => selected.has(each.id) && each.bindingState === 'live' && !isPromptNote(each))

  // oxlint-disable-next-line react/incompatible-library -- no React compiler is configured
  const { getTotalSize, getVirtualItems, scrollToIndex } = useVirtualizer({
    count: rows.length,
    getScrollElement: () => box.current,
    estimateSize: () => rowHeight,
    // Keyed by id and not by index, so a row keeps its element and state when rows before it come
    // or go.
    getItemKey: (index) => rows[index]!.id,
    overscan: 8,
  })

  // Makes the row current, scrolls to it and then focuses its element. A row far outside the view
  // has no element until the virtualizer has drawn it, hence the retries over the next frames. If
  // it still isn't there after the last one, focus stays where it was.
  function focusRow(id: string): void {
    onCurrentChange(id)
    scrollToIndex(ids.indexOf(id))
    const find = (frames: number) => {
      const row = [...(box.current?.querySelectorAll<HTMLElement>('[role=row]') ?? [])].find(
        ({ dataset }) => dataset.resource === id,
      )
      // The virtualizer has scrolled already; a second scroll by the browser could shift the view
      // again.
      if (row) row.focus({ preventScroll: true })
      else if (frames > 0) requestAnimationFrame(() => find(frames - 1))
    }
    find(framesToFindRow)
  }
  const toggle = (id: string) => {
    anchor.current = id
    // Adds the id if it is absent and takes it out if present: {a, b} with b toggled becomes {a}.
    select((before) => before.symmetricDifference(new Set([id])))
  }
  // Replaces the selection with the range from the anchor. The anchor stays put, so the range can
  // shrink again: from "two", extending to "four" selects three rows, and going back to "three"
  // leaves two. "from" counts only where there is no usable anchor.
  const extendTo = (from: string, to: string) => {
    // It may have left the list meanwhile.
    if (anchor.current === undefined || !ids.includes(anchor.current)) anchor.current = from
    select(new Set(rangeBetween(ids, anchor.current, to)))
  }

  function onListKeyDown(event: KeyboardEvent): void {
    // The row's handler ran before this one, and a key that it used is marked as prevented.
    if (event.defaultPrevented || isTextField(event.target)) return
    const isAll = event.key === 'a' && (isMacPlatform() ? event.metaKey : event.ctrlKey) && !event.altKey
    if (isAll) {
      event.preventDefault()
      select(new Set(ids))
      return
    }
    const action = resourceRowKeyAction(event)
    if (action?.kind !== 'move' || focusedId === undefined) return
    // Undefined past either end. The key then keeps its default, as nothing is prevented yet.
    const target = moveInList(ids, focusedId, action.to)
    if (target === undefined) return
    event.preventDefault()
    if (action.extend) extendTo(focusedId, target)
    else anchor.current = target
    focusRow(target)
  }

  // Leaves moves to the grid by returning before preventDefault, so they bubble on unprevented.
  function onRowKeyDown(event: KeyboardEvent<HTMLElement>, resource: TaskResourceRecord) {
    const action = resourceRowKeyAction(event)
    if (event.defaultPrevented || isTextField(event.target) || !action || action.kind === 'move') return
    const isOnRow = event.target === event.currentTarget
    // With a button inside the row focused, Enter and Space must still press that button. Only the
    // menu and removal work from there.
    if (!isOnRow && action.kind !== 'menu' && action.kind !== 'remove') return
    // A row whose change is under way takes no further action from keys.
    if (writes.writing.has(resource.id)) return
    event.preventDefault()
    const open = openerOf(resource)
    const beginEdit = () => resource.bindingState === 'live' && edit(resource.id)
    switch (action.kind) {
      case 'menu':
        return openMenuOf(event.currentTarget)
      case 'toggle':
        return toggle(resource.id)
      case 'remove':
        // Removing a selected row takes the whole selection along. With b and c selected, Delete
        // on b removes both, and Delete on a removes only a.
        return writes.remove(selected.has(resource.id) && chosen.length > 0 ? chosen : [resource])
      case 'open':
        return open ? open() : beginEdit()
      case 'edit':
        return beginEdit()
    }
  }

  /** The browser would select the text between the rows too. */
  function onRowMouseDown(event: MouseEvent): void {
    // Preventing this default also stops the browser from moving focus, which is why a click with
    // Shift calls focusRow itself.
    if (event.shiftKey && !isTextField(event.target)) event.preventDefault()
  }

  function onRowClick(event: MouseEvent, id: string): void {
    // Compares against the row that was current before this click, so the range has a start even
    // when no row was clicked yet.
    if (event.shiftKey && !isTextField(event.target) && focusedId !== undefined) {
      extendTo(focusedId, id)
      focusRow(id)
      return
    }
    if (isMacPlatform() ? event.metaKey : event.ctrlKey) toggle(id)
    else anchor.current = id
    onCurrentChange(id)
  }

  const suggestions = source.canArchive ? cleanupSuggestions(resources) : []
  const clearSelection = () => select(new Set())
  return (
    <div className={styles.section}>
      <div className={styles.toolbar}>
        <h3 id={headingId}>
          {label} <span className={styles.count}>{rows.length}</span>
        </h3>
        {chosen.length > 0 ? (
          <span className={styles.actions}>
            {source.canArchive && (
              <Button
                size="xs"
                onClick={() => {
                  // Uses the rows chosen in this render, so emptying the selection right after
                  // doesn't change what is archived.
                  writes.archive(chosen)
                  clearSelection()
                }}
              >
                <Archive aria-hidden />
                {t('taskDetail.resources.archiveSelected', { count: chosen.length })}
              </Button>
            )}
            <Button
              size="xs"
              onClick={() => {
                writes.remove(chosen)
                clearSelection()
              }}
            >
              <X aria-hidden />
              {t('taskDetail.resources.removeSelected', { count: chosen.length })}
            </Button>
          </span>
        ) : (
          <span className={styles.actions}>
            {suggestions.map((suggestion) => (
              <CleanupSuggestionButton
                key={`${suggestion.key}:${suggestion.group}`}
                suggestion={suggestion}
                resources={resources}
                onRun={() => writes.runSuggestion(suggestion)}
              />
            ))}
            {archived.length > 0 && (
              <ArchivedToggle count={archived.length} pressed={showsArchived} onChange={showArchived} />
            )}
          </span>
        )}
      </div>
      {rows.length === 0 ? (
        <AddDialogEmptyState>{emptyText}</AddDialogEmptyState>
      ) : (
        <div
          ref={box}
          role="grid"
          aria-labelledby={headingId}
          aria-multiselectable
          aria-rowcount={rows.length}
          tabIndex={-1}
          className={styles.rows}
          onKeyDown={onListKeyDown}
        >
          <div role="presentation" className={styles.canvas} style={{ height: getTotalSize() }}>
            {getVirtualItems().map(({ index, key, size, start }) => {
              // The virtualizer's count is the length of rows, so the index is in range.
              const resource = rows[index]!
              const { id } = resource
              return (
                <ResourceListRow
                  key={key}
                  resource={resource}
                  index={index}
                  source={source}
                  writes={writes}
                  announcer={announcer}
                  countdown={changes.pending.countdowns.get(id)}
                  busy={writes.writing.has(id)}
                  selected={chosen.includes(resource)}
                  focusable={id === focusedId}
                  editing={editing === id}
                  style={{ height: size, transform: `translateY(${start}px)` }}
                  onOpen={openerOf(resource)}
                  onEdit={() => edit(id)}
                  onEditEnd={(refocus) => {
                    // While it was being saved, the person may have begun another one.
                    edit((current) => (current === id ? undefined : current))
                    // The field is gone after the edit, so focus has to be put back on the row for
                    // the keys to go on working.
                    if (refocus) focusRow(id)
                  }}
                  onSelectedChange={() => toggle(id)}
                  onRestored={() => focusRow(id)}
                  onFocus={() => onCurrentChange(id)}
                  onMouseDown={onRowMouseDown}
                  onClick={(event) => onRowClick(event, id)}
                  onKeyDown={(event) => onRowKeyDown(event, resource)}
                />
              )
            })}
          </div>
        </div>
      )}
    </div>
  )
}

/** As a secondary click on the row would. */
function openMenuOf(row: HTMLElement): void {
  // A key press has no pointer position, so one is made up near the row's lower left corner: a row
  // with left 100 and bottom 240 gives 124, 240. The event has to bubble for handlers further up
  // to hear it.
  const { left, bottom } = row.getBoundingClientRect()
  row.dispatchEvent(
    new window.MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: left + 24, clientY: bottom }),
  )
}
