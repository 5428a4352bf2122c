/*
 * Lets a held modifier lead through the open panels, the last used ones first. Recency is brought
 * up to date while rendering, and the reducer holds whether the list is open, whether it is drawn
 * and which index is marked. The two commands open the list or move the mark; from then on
 * listeners on the document wait for the modifier to go up, which picks the marked panel and gives
 * it the focus.
 */
import { useEffect, useEffectEvent, useReducer, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePageCommand } from '#ui/tasks/page/commands/use-workspace-commands.ts'
import { focusPanel } from '#ui/shell/panels/panel-focus.ts'
import { noPanelRecency, updatePanelRecency } from './panel-recency.ts'
import { closedPanelSwitcher, panelSwitcherReducer } from './panel-switcher-state.ts'
import styles from './panels.module.css'

interface PanelSwitcherProps {
  panels: readonly { id: string; name: string }[]
  open: readonly string[]
  active: string | null
  onPick: (id: string) => void
}

/** While its modifier is held, the shortcut leads through the panels in the order in which they were used. */
export function PanelSwitcher({ panels, open, active, onPick }: PanelSwitcherProps) {
  const t = useTranslation()
  const [recency, setRecency] = useState(noPanelRecency)
  const current = updatePanelRecency(recency, open, active)
  // React renders again at once after this. `updatePanelRecency` has to return the same object
  // when nothing has changed, or the rendering would not end.
  if (current !== recency) setRecency(current)
  const [state, dispatch] = useReducer(panelSwitcherReducer, closedPanelSwitcher)
  // An id without a panel is dropped, so `count` and the marked index refer only to rows that can
  // be shown.
  const listed = current.recent.flatMap((id) => panels.find((panel) => panel.id === id) ?? [])
  const count = listed.length

  const step = (direction: 1 | -1) => () =>
    dispatch(state.open ? { type: 'step', direction } : { type: 'open', direction, count })
  usePageCommand('panel-switcher-next', step(1), count > 1)
  usePageCommand('panel-switcher-prev', step(-1), count > 1)

  const pick = (index: number) => {
    const panel = listed[index]
    if (!panel) return
    onPick(panel.id)
    focusPanel(panel.id)
  }
  // Reads the state of the latest render, so the listeners need not be attached again at each
  // step.
  const release = useEffectEvent(({ altKey, ctrlKey, metaKey }: KeyboardEvent) => {
    // The flags tell what is still held after this key: letting go of Tab or Shift under Control
    // leaves `ctrlKey` true and picks nothing.
    if (altKey || ctrlKey || metaKey) return
    dispatch({ type: 'controlKeyUp' })
    pick(state.index)
  })
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    dispatch({ type: 'cancel' })
  })
  useEffect(() => {
    if (!state.open) return
    const listeners = new AbortController()
    const options = { capture: true, signal: listeners.signal }
    document.addEventListener('keyup', (event) => release(event), options)
    document.addEventListener('keydown', (event) => press(event), options)
    // The window hears nothing of a key that is let go elsewhere.
    window.addEventListener('blur', () => dispatch({ type: 'dismiss' }), options)
    return () => listeners.abort()
  }, [state.open])
  // A short press changes the panel without a picture of the list.
  useEffect(() => {
    if (!state.open || state.painted) return
    const timer = setTimeout(() => dispatch({ type: 'paint' }), 120)
    // Each new state before the drawing starts the 120 ms anew.
    return () => clearTimeout(timer)
  }, [state])
  useEffect(() => {
    if (state.open && count !== state.count) {
      // Keeps the mark on a row when panels close meanwhile: index 2 of three becomes 1 when two
      // are left, and 0 when none is.
      dispatch({ type: 'itemsChanged', index: Math.min(state.index, Math.max(0, count - 1)), count })
    }
  }, [state, count])

  if (!state.painted) return null
  return createPortal(
    <div role="listbox" aria-label={t('dashboard.panels.switcher')} className={styles.switcher}>
      {listed.map(({ id, name }, index) => (
        <div
          key={id}
          role="option"
          aria-selected={index === state.index}
          tabIndex={-1}
          onPointerEnter={() => dispatch({ type: 'setIndex', index })}
          onPointerDown={(event) => {
            event.preventDefault()
            dispatch({ type: 'commitAt' })
            // Takes the row's own index, because what was just dispatched reaches `state` only
            // with the next render.
            pick(index)
          }}
        >
          {name}
        </div>
      ))}
    </div>,
    document.body,
  )
}
