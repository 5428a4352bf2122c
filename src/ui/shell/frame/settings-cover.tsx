/*
 * Lays the settings-overlay flow over the pages when the caller enables it, the flow exists and
 * the location is a settings place. The pages stay mounted beneath, inert, and learn through
 * CoveredContext that they are covered. Once the cover goes, useFocusBeneath returns the focus to
 * them.
 */
import { useRouterState } from '@tanstack/react-router'
import { Suspense, useEffect, useLayoutEffect, useRef, type ReactNode } from 'react'
import { CoveredContext } from '#ui/foundation/page-attention.ts'
import { drawsSettingsOver, findSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { CrashBoundary } from './crash-boundary.tsx'
import { renderCrashFallback } from './crash-fallback.tsx'
import { useFlows } from './flows.ts'
import styles from './frame.module.css'

/** Draws open settings over the pages, which keep all that is in them and only rest. */
export function SettingsCover({ enabled, children }: { enabled: boolean; children: ReactNode }) {
  const { 'settings-overlay': Settings } = useFlows()
  const canCover = enabled && Settings !== undefined
  // Publishes before the browser paints whether settings can be drawn over the pages, and takes it
  // back on unmount, since the value outlives this component.
  useLayoutEffect(() => {
    drawsSettingsOver.set(canCover)
    return () => drawsSettingsOver.set(false)
  }, [canCover])

  const place = useRouterState({ select: ({ location }) => findSettingsPlace(location), structuralSharing: true })
  const isCovered = canCover && place !== undefined
  const pages = useFocusBeneath(isCovered)
  return (
    <>
      <div ref={pages} inert={isCovered} style={{ display: 'contents' }}>
        <CoveredContext value={isCovered}>{children}</CoveredContext>
      </div>
      {canCover && place && (
        <div className={styles.cover}>
          <CrashBoundary fallback={renderCrashFallback}>
            <Suspense>
              <Settings openAt={place} />
            </Suspense>
          </CrashBoundary>
        </div>
      )}
    </>
  )
}

/** Whoever comes back goes on where they were. */
function useFocusBeneath(isCovered: boolean) {
  const pages = useRef<HTMLDivElement>(null)
  const focused = useRef<Element | null>(null)
  useEffect(() => {
    // Noted at every move, because inert takes the focus from the pages as soon as they are
    // covered and it would be too late to ask then.
    const note = ({ target }: FocusEvent) => {
      if (target instanceof Element && pages.current?.contains(target)) focused.current = target
    }
    document.addEventListener('focusin', note)
    return () => document.removeEventListener('focusin', note)
  }, [])
  const wasCovered = useRef(false)
  useEffect(() => {
    // Acts only on the step from covered to uncovered, and only if nothing else has taken the
    // focus meanwhile.
    if (wasCovered.current && !isCovered && document.activeElement === document.body) {
      if (focused.current instanceof HTMLElement) focused.current.focus({ preventScroll: true })
    }
    wasCovered.current = isCovered
  }, [isCovered])
  return pages
}
