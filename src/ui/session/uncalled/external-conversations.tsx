/*
 * Parts for pages that deal with conversations from other programs: a notice, an entry card, a row
 * shown while one opens, and a button that discards an import. They take their data and actions
 * through props and hold little logic. The hook at the end is separate from them: it measures how
 * much height a panel with a list may take, and measures again when the panel or the window
 * changes size.
 */
import { Trash2 } from 'lucide-react'
import { useLayoutEffect, useState, type ComponentProps, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { Button, type ButtonProps } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDiscardImport } from '../view/cards/discard-import.tsx'
import { LiveSessionsBadge } from '../workspace/external/continue-external.tsx'
import styles from '../workspace/external/continue-external.module.css'

/** For pages that list conversations of other programs. */

/** Replaces the list of conversations when their detection is switched off. */
export function ExternalDetectionOffNotice({ onOpenSettings }: { onOpenSettings: () => void }) {
  const t = useTranslation()
  return (
    <p className={styles.notice}>
      {t('externalSessions.detectionOff')}
      <Button variant="ghost" size="sm" onClick={onOpenSettings}>
        {t('externalSessions.turnOnInSettings')}
      </Button>
    </p>
  )
}

interface ContinueExternalEntryProps extends ComponentProps<'button'> {
  /**
   * Used as the click handler after the other props are spread, so an `onClick` among those has no
   * effect.
   */
  onOpen: () => void
  /**
   * Without it, the card shows a general explanation.
   */
  body?: ReactNode
  /**
   * The number of live sessions; at 0 the badge is left out.
   */
  live: number
}

/** The card that opens the panel of these conversations, with room for an explanation. */
export function ContinueExternalEntry({ onOpen, body, live, className, ...props }: ContinueExternalEntryProps) {
  const t = useTranslation()
  return (
    <button type="button" {...props} className={mergeClassNames(styles.entry, className)} onClick={onOpen}>
      <span className={styles.entryTitle}>
        {t('continueExternal.pill.sessions')}
        {live > 0 && <LiveSessionsBadge count={live} />}
      </span>
      <span className={styles.body}>{body ?? t('onboarding.guided.choose.session.body')}</span>
    </button>
  )
}

export function OpeningSessionRow({ title }: { title: string }) {
  const t = useTranslation()
  return (
    <div role="status" className={styles.opening}>
      <span className={styles.entryTitle}>{title}</span>
      <span className={styles.body}>
        <Spinner /> {t('continueExternal.opening')}
      </span>
    </div>
  )
}

interface DiscardImportButtonProps extends Pick<ButtonProps, 'size' | 'variant' | 'className'> {
  session: SessionRecord
}

export function DiscardImportButton({ session, size = 'sm', variant = 'ghost', className }: DiscardImportButtonProps) {
  const t = useTranslation()
  // The click only requests the discard. The dialog from the hook has to be rendered beside the
  // button for the request to show.
  const { dialog, isPending, requestDiscard } = useDiscardImport(session)
  return (
    <>
      <Button size={size} variant={variant} className={className} disabled={isPending} onClick={requestDiscard}>
        {isPending ? <Spinner /> : <Trash2 aria-hidden />}
        {t('agent.recovery.discardImport')}
      </Button>
      {dialog}
    </>
  )
}

/**
 * The least height left for the list itself, in pixels: 240 normally and 160 in a compact panel.
 */
const [minimumListPx, minimumCompactListPx] = [240, 160]
const listSelector = '[data-slot="command-list"]'

/** The height that a panel with a list can have above the window's lower edge; undefined until it is measured. */
export function useAvailableListHeight(
  container: HTMLElement | null,
  bottomMarginPx: number,
  isCompact: boolean,
): number | undefined {
  const [height, setHeight] = useState<number>()
  useLayoutEffect(() => {
    // The container is null until its element is mounted; the effect runs again once it is there.
    if (!container) return undefined
    const measure = () => {
      const box = container.getBoundingClientRect()
      const listHeight = container.querySelector(listSelector)?.getBoundingClientRect().height ?? 0
      // The panel without its list, plus the least list height. A panel of 400 px with a list of
      // 300 px needs 100 + 240 = 340. Leaving out the list's present height keeps the result
      // steady when the list itself grows or shrinks.
      const needed = box.height - listHeight + (isCompact ? minimumCompactListPx : minimumListPx)
      // With a window of 800 px, a top at 200 and a margin of 16, 584 px are free and win over
      // 340. With the top at 600 only 184 are free, so 340 holds and the panel may reach past the
      // window's edge.
      setHeight(Math.floor(Math.max(needed, innerHeight - box.top - bottomMarginPx)))
    }
    // Measured within the layout effect, so the height is known before the browser paints.
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(container)
    addEventListener('resize', measure)
    // Both the observer and the listener must go, or an old container would still set the height.
    return () => {
      sizes.disconnect()
      removeEventListener('resize', measure)
    }
  }, [container, bottomMarginPx, isCompact])
  return height
}
