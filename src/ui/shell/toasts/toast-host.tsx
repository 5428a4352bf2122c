import { DismissableLayerBranch } from '@radix-ui/react-dismissable-layer'
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useRef, type FocusEvent } from 'react'
import { toast as store, Toaster, useSonner } from 'sonner'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { overCovers } from '#ui/components/primitives/layers/cover-marks.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTheme } from '../theme/apply/theme-provider.tsx'
import { restoreShellFocus } from '../hooks/shell-focus.ts'
import { installCauseFormatter, toast } from '#ui/components/toasts/toast.tsx'
import styles from '#ui/components/toasts/toasts.module.css'
import { decorateMaybeMovedToast } from './maybe-moved-repo.ts'
import { quoteGitOutput } from './quote-git-output.ts'
import { decorateTrustRefusalToast } from './trust-refusal.ts'

/** From so many toasts on, one button dismisses them all. */
const dismissAllCount = 3

/** Below the top bar, and below the button while it is there. On a phone, the bar begins below the display's cut-out. */
const tops = { plain: 48, withButton: 88 }
const belowCutOut = (top: number) => `calc(env(safe-area-inset-top) + ${top}px)`

/** Shows the window's toasts. Stands once in every window. */
export function ToastHost() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const { polarity } = useTheme()
  const { toasts } = useSonner()
  const focus = useReturnedFocus(toasts.length)
  // Nobody loses what only a toast holds by tidying up.
  const dismissible = toasts.filter((each) => each.dismissible !== false)
  const hasButton = dismissible.length >= dismissAllCount
  const top = hasButton ? tops.withButton : tops.plain

  useEffect(() => {
    const surroundings = { translate: t, app, queryClient, toast }
    const decorators = [quoteGitOutput, decorateTrustRefusalToast(surroundings), decorateMaybeMovedToast(surroundings)]
    return installCauseFormatter((options) => decorators.reduce((shown, decorate) => decorate(shown), options))
  }, [t, app, queryClient])
  return (
    // Pressing a toast leaves the dialogs and menus open that it lies above.
    <DismissableLayerBranch data-slot="toast-host" className={styles.host} {...overCovers} {...focus}>
      {hasButton && (
        <Button
          size="sm"
          className={styles.dismissAll}
          onClick={() => dismissible.forEach(({ id }) => store.dismiss(id))}
        >
          {t('notification.dismissAll', { count: dismissible.length })}
        </Button>
      )}
      <Toaster
        position="top-right"
        theme={polarity}
        expand
        visibleToasts={5}
        containerAriaLabel={t('toast.list')}
        offset={{ top, right: 24 }}
        mobileOffset={{ top: belowCutOut(top), left: 16, right: 16 }}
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
