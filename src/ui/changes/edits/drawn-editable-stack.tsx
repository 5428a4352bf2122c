import { Editor } from '@pierre/diffs/edit'
import { EditProvider, type EditorFactory } from '@pierre/diffs/react'
import { useEffect, useEffectEvent, useMemo, useReducer, useRef, useState, useSyncExternalStore } from 'react'
import { comparePositions } from '../code/code-documents.ts'
import { isInCodeText, positionAtPoint } from '../code/rows/drawn-lines.ts'
import type { FullTexts } from '../code/patch/full-texts.ts'
import { leaveEditor } from '../code/selection/code-selection.ts'
import type { InlineEditor } from '../code/selection/editor-adapter.ts'
import type { SelectionSurface } from '../code/selection-surface.ts'
import { DrawnCodeStack, type CodeStackProps } from '../code/view/drawn-code-stack.tsx'
import type { ViewerAnnotation, ViewerItem } from '../code/viewer-item.ts'
import { matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { listen } from '#ui/foundation/helpers/dom-elements.ts'
import type { EditController } from './edit-controller.ts'
import { startEditing, type EditRefusal } from './start-editing.ts'

export interface EditableCodeStackProps extends Omit<
  CodeStackProps,
  'armedEditor' | 'getEditStateKey' | 'onItemEditChange' | 'onItemEditComplete' | 'editorOptions'
> {
  edits: EditController
  /** The file that an edit of the item writes; nothing for an item that is only read. */
  editTarget: (item: ViewerItem) => string | undefined
  /** Somebody wanted to type into a text that no editor can keep as it is. */
  onRefused: (item: ViewerItem, reason: EditRefusal) => void
}

const interactive = 'a, button, input, select, textarea, label, summary, [role="button"], [contenteditable]'

const wholeItems = new WeakMap<ViewerItem, ViewerItem>()

/** An editor needs all of a text, and a diff holds only its hunks at first. The same object each time. */
function withWholeTexts(item: ViewerItem, texts: FullTexts): ViewerItem {
  const whole = item.type === 'diff' && item.fileDiff.isPartial ? texts.wholeDiff(item.fileDiff) : undefined
  if (item.type !== 'diff' || !whole || whole.isPartial) return item
  return wholeItems.getOrInsertComputed(item, () => ({ ...item, fileDiff: whole }))
}

/** Code that is edited in place: a click into a line begins it. */
export function DrawnEditableStack({ edits, editTarget, onRefused, ...props }: EditableCodeStackProps) {
  const { items, texts, selection, onSurface } = props
  const [surface, setSurface] = useState<SelectionSurface>()
  // Also what is typed while the page is being drawn anew counts before that reaches the screen.
  const version = useSyncExternalStore(edits.onEditsChanged, edits.version)

  const [loads, countLoad] = useReducer((count: number) => count + 1, 0)
  useEffect(() => texts.onLoaded(countLoad), [texts])

  const shown = useMemo(
    () => items.map((item) => edits.handItem(edits.isArmed(item.id) ? withWholeTexts(item, texts) : item)),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the counts stand for what the controller and the texts answer
    [items, edits, texts, version, loads],
  )

  useEffect(() => {
    for (const item of items) {
      if (edits.isArmed(item.id) && item.type === 'diff' && item.fileDiff.isPartial) void texts.ensure(item)
    }
  }, [items, edits, texts, version])

  // In a file that is gone, the editor would go on to show what was there.
  const leaveUneditable = useEffectEvent(() => {
    for (const item of items) if (edits.isArmed(item.id) && editTarget(item) === undefined) edits.disarm(item.id)
  })
  useEffect(() => leaveUneditable(), [items])

  // A selection captures the pointer, and the click then no longer says where it was.
  const pressedCode = useRef(false)
  const begin = useEffectEvent(async (event: MouseEvent) => {
    if (!surface || event.button !== 0 || event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return
    if (!pressedCode.current) return
    const selected = selection.current()
    if (selected && comparePositions(selected.anchor, selected.active) !== 0) return
    const hit = positionAtPoint(surface.hosts(), event.clientX, event.clientY)
    const item = hit && items.find(({ id }) => id === hit.doc.itemId)
    if (!hit || !item || edits.isArmed(item.id)) return
    const target = editTarget(item)
    if (target === undefined) return
    const { line, column: character } = hit.position
    const place = hit.doc.side === 'old' ? undefined : { line, character }
    const refusal = await startEditing({ item, target, place, texts, edits })
    if (refusal) onRefused(item, refusal)
    else if (edits.isArmed(item.id)) selection.set(undefined)
  })
  const save = useEffectEvent((event: KeyboardEvent) => {
    if (!matchesCombo(event, 'Mod+S')) return
    // The browser would save the page.
    event.preventDefault()
    const path = event.composedPath()
    const host = surface?.hosts().find(({ element }) => path.includes(element))
    // Whoever has left an editor by key is in no file.
    for (const { itemId } of edits.editedItems()) if (!host || itemId === host.itemId) void edits.saveItem(itemId)
  })
  const onEscape = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return
    const focused = document.activeElement
    const host = surface?.hosts().find(({ element }) => element === focused)
    if (!surface || !host || !edits.isArmed(host.itemId)) return
    event.preventDefault()
    leaveEditor(surface, selection)
  })
  useEffect(() => {
    if (!surface) return
    const notePress = (event: PointerEvent) => {
      const path = event.composedPath()
      const isOnControl = path.some((target) => target instanceof HTMLElement && target.matches(interactive))
      pressedCode.current = isInCodeText(path) && !isOnControl
    }
    const stops = [
      listen(surface.root, 'pointerdown', notePress, true),
      listen(surface.root, 'click', (event) => void begin(event)),
      listen(surface.root, 'keydown', (event) => save(event)),
      listen(surface.root, 'compositionstart', () => edits.setComposing(true)),
      listen(surface.root, 'compositionend', () => edits.setComposing(false)),
      // Dialogs listen at the document, and would close on the way.
      listen(window, 'keydown', (event) => onEscape(event), true),
    ]
    return () => stops.forEach((stop) => stop())
  }, [surface, edits])

  const createEditor = useMemo((): EditorFactory<ViewerAnnotation, undefined> => {
    // The key only tells which item the editor is for: its text is kept by the controller.
    return (type, options, itemId) =>
      new Editor(type, {
        ...options,
        searchPanel: 'host',
        onAttach(editor, instance) {
          options.onAttach?.(editor, instance)
          if (itemId !== undefined) edits.onEditorAttached(itemId, editor as unknown as InlineEditor)
        },
      })
  }, [edits])

  return (
    <EditProvider createEditor={createEditor}>
      <DrawnCodeStack
        {...props}
        items={shown}
        armedEditor={edits.armedEditor}
        getEditStateKey={({ id }) => id}
        onItemEditChange={({ editor }, { id }) => edits.onDocumentChange(id, editor as InlineEditor)}
        onItemEditComplete={({ editor }, { id }, nextItem) =>
          edits.onEditorFinish(id, editor as unknown as InlineEditor, nextItem as ViewerItem)
        }
        onSurface={(next) => {
          setSurface(next)
          onSurface(next)
        }}
      />
    </EditProvider>
  )
}
