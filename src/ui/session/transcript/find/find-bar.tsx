/*
 * Draws the search bar of a transcript: the query field with its match counter and step buttons,
 * and below it a second line for history that isn't loaded. It keeps no search state of its own.
 * Query, index and count come in as props, and typing, stepping, closing, jumping and loading go
 * back out through callbacks. The second line is drawn only when there is a jump button or earlier
 * history to load.
 */
import { ChevronDown, ChevronUp, X } from 'lucide-react'
import { useLayoutEffect, useRef, type KeyboardEvent } from 'react'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './find-bar.module.css'

/** A button that shows matches in history that isn't loaded. */
export interface JumpButton {
  /**
   * Also serves as the React key of the button, so a list may hold each id only once.
   */
  id: 'earlier' | 'later'
  label: string
  busy: boolean
  onJump: () => void
}

export interface FindBarProps {
  query: string
  onQueryChange: (query: string) => void
  /** The index of the current match; -1 when there is none. */
  index: number
  count: number
  /** There are more matches than `count`. */
  truncated: boolean
  /**
   * 1 comes from the down arrow and Enter, -1 from the up arrow and Shift+Enter.
   */
  onStep: (direction: 1 | -1) => void
  onClose: () => void
  /** Grows each time the bar is opened, which focuses the field again. */
  openings: number
  jumps: readonly JumpButton[]
  /** Earlier messages that aren't loaded, and so aren't searched. */
  earlier: { isThere: boolean; isLoading: boolean; hasFailed: boolean; onLoad: () => void }
}

export function FindBar(props: FindBarProps) {
  const { query, onQueryChange, index, count, truncated, onStep, onClose, openings, jumps, earlier } = props
  const t = useTranslation()
  const field = useRef<HTMLInputElement>(null)
  // Runs on mount and when `openings` changes, but not when the query does: selecting the text
  // during typing would let the next key replace it.
  useLayoutEffect(() => {
    field.current?.focus({ preventScroll: true })
    field.current?.select()
  }, [openings])

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes text, Enter and Escape confirm or cancel the composition, so
    // they must not step or close.
    if (event.nativeEvent.isComposing) return
    // Escape closes from anywhere in the bar. Enter steps only from the field, because on a
    // focused button it has to press that button.
    if (event.key === 'Escape') onClose()
    else if (event.key === 'Enter' && event.target === field.current) onStep(event.shiftKey ? -1 : 1)
    else return
    // Only keys handled above get here; others keep their default action and bubble on to the
    // conversation.
    event.preventDefault()
    event.stopPropagation()
  }
  // With a `count` of 1000 and `truncated` set, an English locale gives `1,000+`.
  const total = `${count.toLocaleString(t.locale)}${truncated ? '+' : ''}`
  // A query of nothing but spaces shows no counter. Otherwise the counter adds one to `index`, so
  // 2 reads as 3, and -1 beside existing matches reads as 0.
  const isAsked = query.trim() !== ''
  // During a retry the old error is hidden, so the alert and the retry label give way to the
  // loading button.
  const hasFailed = earlier.hasFailed && !earlier.isLoading
  return (
    <search aria-label={t('chat.search.label')} className={styles.bar} onKeyDown={onKeyDown}>
      <div className={styles.line}>
        <Input
          ref={field}
          variant="plain"
          value={query}
          placeholder={t('chat.search.placeholder')}
          aria-label={t('chat.search.label')}
          spellCheck={false}
          onChange={({ currentTarget }) => onQueryChange(currentTarget.value)}
        />
        <span role="status" className={styles.count}>
          {isAsked &&
            (count === 0
              ? t('chat.search.noResults')
              : t('chat.search.count', { current: (index + 1).toLocaleString(t.locale), total }))}
        </span>
        <IconButton label={t('chat.search.previous')} disabled={count === 0} onClick={() => onStep(-1)}>
          <ChevronUp aria-hidden />
        </IconButton>
        <IconButton label={t('chat.search.next')} disabled={count === 0} onClick={() => onStep(1)}>
          <ChevronDown aria-hidden />
        </IconButton>
        <IconButton label={t('chat.search.close')} onClick={onClose}>
          <X aria-hidden />
        </IconButton>
      </div>
      {(jumps.length > 0 || earlier.isThere) && (
        <div className={styles.line}>
          {jumps.map(({ id, label, busy, onJump }) => (
            <Button key={id} variant="quiet" size="xs" loading={busy} onClick={onJump}>
              {label}
            </Button>
          ))}
          {earlier.isThere && (
            <>
              {(hasFailed || jumps.length === 0) && (
                <span role={hasFailed ? 'alert' : undefined} className={styles.note}>
                  {t(hasFailed ? 'chat.earlier.error' : 'chat.search.loadedOnly')}
                </span>
              )}
              <Button
                variant="quiet"
                size="xs"
                loading={earlier.isLoading}
                className={styles.earlier}
                onClick={earlier.onLoad}
              >
                {t(hasFailed ? 'chat.earlier.retry' : 'chat.search.earlier')}
              </Button>
            </>
          )}
        </div>
      )}
    </search>
  )
}
