/*
 * Shows the navigation in a sheet at the left while the layout is compact. Whether it is open is
 * kept in the launcher state, which the sheet, a choice inside it and the start of a navigation
 * all change.
 */
import { useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'
import { DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { Sheet, SheetContent } from '#ui/components/sheet/sheet.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { setPhoneDrawerOpen, useLauncherState } from '#ui/foundation/launcher/launcher-state.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import styles from './frame.module.css'
import { PhoneDrawerNav } from './phone-drawer-nav.tsx'

const close = () => setPhoneDrawerOpen(false)

/** Open until the window goes somewhere. */
function PhoneDrawerHost() {
  const t = useTranslation()
  const router = useRouter()
  const { phoneDrawerOpen } = useLauncherState()
  useEffect(() => router.subscribe('onBeforeNavigate', close), [router])
  // Returns close as the cleanup instead of calling it. Otherwise a drawer left open when the
  // window grows wide would be open again once it is compact.
  useEffect(() => close, [])
  return (
    <Sheet open={phoneDrawerOpen} onOpenChange={setPhoneDrawerOpen}>
      <SheetContent side="left" showCloseButton aria-describedby={undefined} className={styles.drawer}>
        <VisuallyHidden>
          <DialogTitle>{t('phone.drawer.nav')}</DialogTitle>
        </VisuallyHidden>
        <PhoneDrawerNav onNavigate={close} />
      </SheetContent>
    </Sheet>
  )
}

/**
 * Checked outside the host, so that leaving the compact layout unmounts it and runs its cleanups.
 */
const CompactOnly = () => useCompactLayout() && <PhoneDrawerHost />

export default { windows: ['main'], gates: 'inside', Component: CompactOnly } satisfies HostSlot
