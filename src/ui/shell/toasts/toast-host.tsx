import { DismissableLayerBranch } from '@radix-ui/react-dismissable-layer'
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useRef, type FocusEvent } from 'react'
import { toast as store, Toaster, useSonner } from 'sonner'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTheme } from '../theme/apply/theme-provider.tsx'
import { restoreShellFocus } from '../hooks/shell-focus.ts'
import { installCauseFormatter, toast } from '#ui/components/toasts/toast.tsx'
import styles from '#ui/components/toasts/toasts.module.css'
import { decorateTrustRefusalToast } from './trust-refusal.ts'

/** From so many toasts on, one button dismisses them all. */
const dismissAllCount = 3

/** In pixels from the window's edges: below the title bar, and below the button while it is there. */
const offsets = { wide: { plain: 48, withButton: 88 }, compact: { plain: 16, withButton: 88 } }

/** Shows the window's toasts. Stands once in every window. */
export function ToastHost() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const { polarity } = useTheme()
  const count = useSonner().toasts.length
  const focus = useReturnedFocus(count)
  const placed = count >= dismissAllCount ? 'withButton' : 'plain'

  useEffect(
    () => installCauseFormatter(decorateTrustRefusalToast({ translate: t, app, queryClient, toast })),
    [t, app, queryClient],
  )
  return (
    // Pressing a toast leaves the dialogs and menus open that it lies above.
    <DismissableLayerBranch data-slot="toast-host" className={styles.host} {...focus}>
      {placed === 'withButton' && (
        <Button size="sm" className={styles.dismissAll} onClick={() => void store.dismiss()}>
          {t('notification.dismissAll', { count })}
        </Button>
      )}
      <Toaster
        position="top-right"
        theme={polarity}
        expand
        visibleToasts={5}
        containerAriaLabel={t('toast.list')}
        offset={{ top: offsets.wide[placed], right: 24 }}
        mobileOffset={{ top: offsets.compact[placed], left: 16, right: 16 }}
      />
    </DismissableLayerBranch>
  )
}

/** When a toast goes with the focus in it, the focus goes back to where it came from. */
function useReturnedFocus(toastCount: number) {
  const origin = useRef<HTMLElement | null>(null)
  const isInside = useRef(false)
  useEffect(() => {
    if (!isInside.current || document.activeElement !== document.body) return
    isInside.current = false
    restoreShellFocus(origin.current)
  }, [toastCount])
  return {
    onFocusCapture(event: FocusEvent) {
      // The toaster would take the focus back from whatever is pressed next.
      event.stopPropagation()
      if (!isInside.current && event.relatedTarget instanceof HTMLElement) origin.current = event.relatedTarget
      isInside.current = true
    },
    onBlurCapture({ currentTarget, relatedTarget }: FocusEvent) {
      if (relatedTarget && !currentTarget.contains(relatedTarget)) isInside.current = false
    },
  }
}
