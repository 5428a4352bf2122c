/*
 * The button that opens the phone drawer, shown only in the compact layout and only if some flow
 * fills the drawer. It just sets the shared launcher state and draws no drawer itself.
 */
import { PanelLeft } from 'lucide-react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { setPhoneDrawerOpen } from '#ui/foundation/launcher/launcher-state.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '../flows.ts'

function DrawerButton() {
  const t = useTranslation()
  const hasContents = useFlows()['phone-drawer'] !== undefined
  // `useCompactLayout` has to come first: behind `||` it would be skipped on some renders, which
  // breaks the order of hooks.
  if (!useCompactLayout() || !hasContents) return null
  return (
    <IconButton
      label={t('phone.drawer.nav')}
      aria-haspopup="dialog"
      data-hit-area
      onClick={() => setPhoneDrawerOpen(true)}
    >
      <PanelLeft aria-hidden />
    </IconButton>
  )
}

export default { side: 'start', order: 0, Component: DrawerButton } satisfies TopBarSlot
