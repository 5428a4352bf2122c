/*
 * Connects the settings overlay, which has a router of its own, with the router of the window.
 * Places visited inside are passed on to the window's address, while links that lead outside
 * navigate the window itself. Closing and window navigations both ask the guard that the mounted
 * layout puts into `shownGuard`, so edits are asked about whichever way they would be lost.
 */
import { useBlocker, useRouter, type ShouldBlockFn } from '@tanstack/react-router'
import { useCallback, useRef } from 'react'
import { KeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import { layerDeclined } from '#ui/components/primitives/layers/layer-stack.ts'
import { useLayerHandler } from '#ui/components/primitives/layers/use-layer-handler.ts'
import {
  changePageBeneath,
  leaveSettingsPlace,
  openSettingsPlace,
  type SettingsPlace,
} from '#ui/foundation/routes/settings-place.ts'
import { SettingsOverlay } from './settings-overlay.tsx'
import { shownGuard } from '#ui/components/settings/unsaved-guard.ts'

/** The settings over a page of the window. The window's address and history follow them. */
export default function WindowSettings({ openAt }: { openAt: SettingsPlace }) {
  const router = useRouter()
  const element = useRef<HTMLDivElement>(null)
  const leave = useCallback(() => {
    const go = () => leaveSettingsPlace(router)
    // Read at the moment of leaving, because the layout sets the guard in an effect, after this
    // component has rendered. Without a guard there is nothing to ask.
    const guard = shownGuard.read()
    if (guard) guard.request(go)
    else go()
  }, [router])
  // Escape takes the same way out as the close button, so it asks about edits too.
  useLayerHandler((request) => (request === 'escape' ? leave() : layerDeclined), element)

  const shouldBlockFn = useCallback<ShouldBlockFn>(
    ({ action, current, next }) => {
      // A replace on the same path, as from `?tab=a` to `?tab=b`, is handed to the page beneath.
      // Answering true stops the navigation itself, so the settings stay open.
      if (action === 'REPLACE' && next.pathname === current.pathname) {
        changePageBeneath(router, next.search as object)
        return true
      }
      // What the person does elsewhere in the window must not take edits away.
      const guard = shownGuard.read()
      if (!guard?.isDirty()) return false
      return new Promise<boolean>((resolve) =>
        guard.request(
          () => resolve(false),
          () => resolve(true),
        ),
      )
    },
    [router],
  )
  useBlocker({ shouldBlockFn, enableBeforeUnload: false })

  return (
    <KeyboardZone name="settings">
      <div ref={element} style={{ height: '100%' }}>
        <SettingsOverlay
          openAt={openAt}
          exits={{
            leave,
            goTo: (href) => void router.navigate({ href }),
            // The inner router has already arrived at this place. Without `ignoreBlocker`, the
            // blocker above could hold back the address that should follow it.
            follow: (place, replace) => void openSettingsPlace(router, place, { replace, ignoreBlocker: true }),
          }}
        />
      </div>
    </KeyboardZone>
  )
}
