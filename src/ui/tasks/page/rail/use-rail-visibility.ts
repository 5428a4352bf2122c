/*
 * Works out whether the rail stands beside the workspace, is put away, or floats over it. Three
 * things decide: the `collapsed` setting of the caller, a summoned state for windows too narrow
 * for the rail, and a peek while the pointer or focus is on it. `toggleRail` changes whichever of
 * them fits the moment, and the two functions for closing also take care of where the focus goes.
 * The rail and its button are found by their ids, so both have to be in the document under these.
 */
import { useEffect, useMemo, useState } from 'react'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import { restoreShellFocus } from '#ui/shell/hooks/shell-focus.ts'
import { createPeekController } from '#ui/shell/frame/chrome/peek-controller.ts'

export const railId = 'task-detail-rail'
export const railToggleId = 'task-detail-rail-toggle'

const findRail = () => document.getElementById(railId)
/**
 * False where the rail isn't in the document at all.
 */
const holdsFocus = () => findRail()?.contains(document.activeElement) ?? false
const findToggle = () => document.getElementById(railToggleId)

/** An open menu of the rail stands outside of it. */
const hasOpenLayer = () => findRail()?.querySelector('[aria-haspopup][aria-expanded="true"]') != null

export interface RailPeek {
  peeking: boolean
  /** Hides the rail, which doesn't come back before the pointer was away. */
  suppressUntilLeave: () => void
  end: () => void
  handlers: {
    onPointerEnter: (event: React.PointerEvent) => void
    onPointerLeave: (event: React.PointerEvent) => void
    onFocus: () => void
    onBlur: (event: React.FocusEvent) => void
  }
}

/** Shows what is put away while the pointer rests on its button, or on it. */
function usePeek(isAway: boolean): RailPeek {
  const [peeking, setPeeking] = useState(false)
  // Made once through the state initializer, so its memory of pointer and focus outlasts each
  // render. The effect below ends it on unmount.
  const [controller] = useState(() => createPeekController({ setPeeking, layerOpen: hasOpenLayer }))
  useEffect(() => () => controller.dispose(), [controller])
  // Setting state while rendering makes React render again at once, without drawing the outdated
  // peek. The condition keeps it from looping.
  if (!isAway && peeking) setPeeking(false)
  return useMemo(
    () => ({
      peeking: peeking && isAway,
      suppressUntilLeave: () => controller.suppressUntilLeave(),
      end: () => controller.end(),
      handlers: {
        onPointerEnter: ({ currentTarget, pointerType }) => controller.enter(currentTarget, pointerType, isAway),
        onPointerLeave: ({ currentTarget, pointerType }) => controller.leave(currentTarget, pointerType),
        onFocus: () => controller.focusIn(),
        // Focus that moves from one element to another inside of the same container also fires
        // blur, so the controller is told whether it stayed within.
        onBlur: ({ currentTarget, relatedTarget }) => controller.focusOut(currentTarget.contains(relatedTarget)),
      },
    }),
    [peeking, isAway, controller],
  )
}

interface RailVisibilityOptions {
  /** The window has room for the rail beside the workspace. */
  fitsBeside: boolean
  collapsed: boolean
  setCollapsed: (collapsed: boolean) => void
  isPhone: boolean
}

export interface RailVisibility {
  railAway: boolean
  /** Called up over the workspace. */
  railSummoned: boolean
  railPeek: RailPeek
  railFloating: boolean
  toggleRail: () => void
  dismissSummonedRail: () => void
  putFloatingRailAway: () => void
}

export function useRailVisibility(options: RailVisibilityOptions): RailVisibility {
  const { fitsBeside, collapsed, setCollapsed, isPhone } = options
  const [isSummoned, setSummoned] = useState(false)
  // A window that has grown wide enough forgets the summons, so the rail doesn't jump over the
  // workspace when the window shrinks again.
  if (fitsBeside && isSummoned) setSummoned(false)
  const railAway = collapsed || !fitsBeside
  const railPeek = usePeek(railAway)
  const railSummoned = isSummoned && !fitsBeside

  function toggleRail() {
    // In a narrow window only the summons changes and `collapsed` is left alone, so the person's
    // choice for a wide window is kept.
    if (!fitsBeside) {
      // The pointer may still rest on the button, which would otherwise call the rail up again as
      // a peek.
      if (railSummoned) railPeek.suppressUntilLeave()
      setSummoned(!railSummoned)
    } else if (railPeek.peeking) {
      // A peek in a wide window means that the rail is collapsed, so the toggle makes it stay
      // instead of hiding it.
      setCollapsed(false)
    } else {
      setCollapsed(!collapsed)
      if (!collapsed) railPeek.suppressUntilLeave()
    }
  }
  useZoneCommand(useCommandBus(), 'toggle-side-panel', toggleRail, { enabled: !isPhone })

  return {
    railAway,
    railSummoned,
    railPeek,
    railFloating: railSummoned || railPeek.peeking,
    toggleRail,
    dismissSummonedRail() {
      // The focus moves first, while the rail is still there. An element that is removed with the
      // focus would leave it on the page body.
      if (holdsFocus()) findToggle()?.focus()
      setSummoned(false)
      railPeek.end()
    },
    putFloatingRailAway() {
      // Read before anything is hidden, because a frame later the rail may no longer hold the
      // focus.
      const hadFocus = holdsFocus()
      setSummoned(false)
      railPeek.suppressUntilLeave()
      if (hadFocus) requestAnimationFrame(() => restoreShellFocus(findToggle()))
    },
  }
}
