/*
 * Draws the buttons that load more of a transcript above or below the rows in view. Each control
 * reduces the progress of its loader to one state and hands it to a shared button, which shows the
 * label, the spinner or the error. The earlier controls also announce a finished load, by
 * comparing a value from the loader with the one they saw before. Keyboard focus that would be
 * lost with a button goes to the scrolling transcript instead.
 */
import { useEffect, useRef, useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useScrollControls } from '../rows/scroll-controls.ts'
import { useLoadLater, type EarlierPagesSource } from '../stream/use-history-pages.ts'
import { useHeldEarlierPages, useHold, usePageLoadState, type PageControlState } from './held-pages.ts'
import styles from './page-controls.module.css'

interface PagesButtonProps {
  state: PageControlState
  onPress: () => void
}

export const EarlierPagesButton = (props: PagesButtonProps) => <PagesButton {...props} direction="earlier" />
export const LaterPagesButton = (props: PagesButtonProps) => <PagesButton {...props} direction="later" />

function PagesButton({ state, onPress, direction }: PagesButtonProps & { direction: 'earlier' | 'later' }) {
  const t = useTranslation()
  // Indexed by `state`, so each state needs an entry here. Both directions share one retry label,
  // while the alert above the button names the direction.
  const texts = {
    hidden: '',
    idle: t(`chat.${direction}.show`),
    loading: t(`chat.${direction}.loading`),
    error: t('chat.earlier.retry'),
  }
  return (
    <div data-chat-search-skip className={styles.control}>
      {state === 'error' && (
        <p role="alert" className={styles.error}>
          {t(`chat.${direction}.error`)}
        </p>
      )}
      <Tooltip>
        <TooltipTrigger asChild>
          <Button variant="quiet" size="sm" loading={state === 'loading'} onClick={onPress}>
            {texts[state]}
          </Button>
        </TooltipTrigger>
        <TooltipContent>{t(`chat.${direction}.tooltip`)}</TooltipContent>
      </Tooltip>
    </div>
  )
}

/**
 * The status element stays mounted while its text comes and goes, because screen readers announce
 * changes inside a live region that already exists. The callers therefore render it even when
 * their button is gone.
 */
function LoadedAnnouncement({ hasLoaded }: { hasLoaded: boolean }) {
  const t = useTranslation()
  return <VisuallyHidden role="status">{hasLoaded && t('chat.earlier.loaded')}</VisuallyHidden>
}

/** Moves the focus to the transcript when the focused button disappears. */
function useFocusRescue(isThere: boolean): void {
  const { getScrollNode } = useScrollControls()
  const wasThere = useRef(isThere)
  useEffect(() => {
    // A browser drops the focus to the body when the focused element is removed. Focus that is
    // anywhere else belongs to the person and is left alone.
    const isFocusLost = document.activeElement === null || document.activeElement === document.body
    if (wasThere.current && !isThere && isFocusLost) getScrollNode()?.focus({ preventScroll: true })
    // Updated after the check, so that the check still sees the value of the previous run.
    wasThere.current = isThere
  }, [isThere, getScrollNode])
}

/** Loads earlier rows. It stands above the first row while there are any. */
export function LiveEarlierPagesControl({ pages }: { pages: EarlierPagesSource }) {
  const { loadEarlier, isLoading, error, hasEarlier, baseSeq } = useHeldEarlierPages(pages)
  const [seen, setSeen] = useState({ baseSeq, hasLoaded: false })
  // Setting state during render makes React render again before it paints, and the comparison
  // stops the loop. A smaller number means that earlier rows came in: 40 to 20 announces, 20 to 35
  // clears the announcement.
  if (seen.baseSeq !== baseSeq) setSeen({ baseSeq, hasLoaded: baseSeq < seen.baseSeq })
  useFocusRescue(hasEarlier)
  return (
    <>
      <LoadedAnnouncement hasLoaded={seen.hasLoaded} />
      {hasEarlier && <EarlierPagesButton state={stateOfLoad(isLoading, error)} onPress={() => void loadEarlier()} />}
    </>
  )
}

/**
 * Loading wins over an error, so a retry shows the spinner and not the previous failure.
 */
const stateOfLoad = (isLoading: boolean, error: unknown): PageControlState =>
  isLoading ? 'loading' : error ? 'error' : 'idle'

/** Loads later rows. It stands below a part of the older history, until that reaches the live conversation. */
export function AnchoredLaterControl({ sessionId }: { sessionId: string }) {
  const { getScrollNode } = useScrollControls()
  const { loadLater, isLoading, error } = useLoadLater(sessionId)
  const hold = useHold()
  const load = async () => {
    // The button shows the failure.
    const answer = await hold(() => loadLater().catch(() => 'stopped' as const))
    // Only a load that rejoined the live conversation moves the focus. A failed one has become
    // 'stopped' above, so the focus stays on the button for a retry.
    if (answer === 'rejoined') getScrollNode()?.focus({ preventScroll: true })
  }
  return <LaterPagesButton state={stateOfLoad(isLoading, error)} onPress={() => void load()} />
}

interface FileWindowEarlierControlProps {
  hasEarlier: boolean
  loadEarlier: () => Promise<unknown>
}

/** Loads earlier rows from an agent program's own transcript file. */
export function FileWindowEarlierControl({ hasEarlier, loadEarlier }: FileWindowEarlierControlProps) {
  const { state, loads, press } = usePageLoadState(loadEarlier)
  const [seen, setSeen] = useState({ loads, hasLoaded: false })
  // Here a count stands in for the sequence number: going from 0 to 1 announces, and a count that
  // falls clears it.
  if (seen.loads !== loads) setSeen({ loads, hasLoaded: loads > seen.loads })
  useFocusRescue(hasEarlier)
  return (
    <>
      <LoadedAnnouncement hasLoaded={seen.hasLoaded} />
      {hasEarlier && <EarlierPagesButton state={state} onPress={() => void press()} />}
    </>
  )
}

interface FileWindowLaterControlProps {
  hasLater: boolean
  loadLater: () => Promise<unknown>
}

export function FileWindowLaterControl({ hasLater, loadLater }: FileWindowLaterControlProps) {
  const { state, press } = usePageLoadState(loadLater)
  // Runs before the conditional result, so the hook is still mounted when `hasLater` turns false
  // and can rescue the focus.
  useFocusRescue(hasLater)
  return hasLater && <LaterPagesButton state={state} onPress={() => void press()} />
}
