/*
 * Draws the button above the first row that loads earlier pages, along with its loading and error
 * states. A click goes through a wrapper that holds the first visible row while the pages come in.
 * The component also announces loaded rows to screen readers, and looks after the focus once the
 * button is gone.
 */
import { useEffect, useRef, useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useEarlierPages, type EarlierPagesSource } from '../stream/use-history-pages.ts'
import styles from './earlier-pages.module.css'
import { useScrollControls } from './scroll-controls.ts'

/** Leaves the person where they read while earlier rows come in above. */
function useHeldEarlierPages(pages: EarlierPagesSource) {
  const { holdFirstVisibleRow } = useScrollControls()
  const { loadEarlier, ...rest } = useEarlierPages(pages)
  const loadHeld = async () => {
    // Taken before the load, because afterwards the new rows would already have moved what is on
    // the screen.
    const release = holdFirstVisibleRow()
    await loadEarlier()
    release()
  }
  return { ...rest, loadEarlier: loadHeld }
}

/** Stands above the first row, as long as there is something before it. */
export function LiveEarlierPagesControl({ pages }: { pages: EarlierPagesSource }) {
  const t = useTranslation()
  const { getScrollNode } = useScrollControls()
  const { loadEarlier, isLoading, error, hasEarlier, baseSeq } = useHeldEarlierPages(pages)

  const [seen, setSeen] = useState({ baseSeq, hasLoaded: false })
  // Setting state while rendering makes React render again at once, before it paints. A base that
  // falls, say from 200 to 100, means that earlier rows came in; one that rises clears the
  // announcement.
  if (seen.baseSeq !== baseSeq) setSeen({ baseSeq, hasLoaded: baseSeq < seen.baseSeq })

  // Remembers the value from the effect's last run, so the focus moves only when earlier rows run
  // out, and not when there were none from the start.
  const hadEarlier = useRef(hasEarlier)
  useEffect(() => {
    // The button that had the focus is gone.
    const isFocusLost = document.activeElement === null || document.activeElement === document.body
    // Focus that is elsewhere by now, such as in a text field, is left alone.
    if (hadEarlier.current && !hasEarlier && isFocusLost) getScrollNode()?.focus({ preventScroll: true })
    hadEarlier.current = hasEarlier
  }, [hasEarlier, getScrollNode])

  return (
    <>
      <VisuallyHidden role="status">{seen.hasLoaded && t('chat.earlier.loaded')}</VisuallyHidden>
      {hasEarlier && (
        <div className={styles.control}>
          {error && !isLoading && (
            <p role="alert" className={styles.error}>
              {t('chat.earlier.error')}
            </p>
          )}
          <Tooltip>
            <TooltipTrigger asChild>
              <Button variant="quiet" size="sm" loading={isLoading} onClick={() => void loadEarlier()}>
                {t(isLoading ? 'chat.earlier.loading' : error ? 'chat.earlier.retry' : 'chat.earlier.show')}
              </Button>
            </TooltipTrigger>
            <TooltipContent>{t('chat.earlier.tooltip')}</TooltipContent>
          </Tooltip>
        </div>
      )}
    </>
  )
}
