import { TextQuote } from 'lucide-react'
import { useEffect, useRef, useState, type RefObject } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './quote-selection.module.css'
import { readSelectedPassage, type SelectedPassage } from './selected-passage.ts'

/** The distance between the button and the selected text, in pixels. */
const gapPx = 6

/** Shows a button beside selected text in `root`, which quotes it. Tab leads to the button. */
export function QuoteSelection({ root }: { root: RefObject<HTMLElement | null> }) {
  const t = useTranslation()
  const button = useRef<HTMLButtonElement>(null)
  const [passage, setPassage] = useState<SelectedPassage | null>(null)

  useEffect(() => {
    let isPressing = false
    const controller = new AbortController()
    const { signal } = controller
    const read = () => {
      // The button waits until the selection is complete. Pressing it must not read the selection anew.
      if (isPressing || document.activeElement === button.current || !root.current) return
      setPassage(readSelectedPassage(root.current, document.getSelection()))
    }
    const press = (pressing: boolean) => () => {
      isPressing = pressing
      if (!pressing) read()
    }
    document.addEventListener('selectionchange', read, { signal })
    document.addEventListener('pointerdown', press(true), { signal, capture: true })
    document.addEventListener('pointerup', press(false), { signal, capture: true })
    document.addEventListener('pointercancel', press(false), { signal, capture: true })
    return () => controller.abort()
  }, [root])

  useEffect(() => {
    const [area, element] = [root.current, button.current]
    if (!passage || !area || !element) return
    const controller = new AbortController()
    const { signal } = controller
    const place = () => placeBeside(passage.range, area, element)
    place()
    area.addEventListener('scroll', place, { signal, capture: true, passive: true })
    document.addEventListener(
      'keydown',
      (event) => {
        const isOurs = document.activeElement === document.body || area.contains(document.activeElement)
        if (event.key !== 'Tab' || event.shiftKey || !isOurs || document.activeElement === element) return
        event.preventDefault()
        element.focus({ preventScroll: true })
      },
      { signal, capture: true },
    )
    return () => controller.abort()
  }, [passage, root])

  if (!passage) return null
  const quote = () => {
    setPassage(null)
    document.getSelection()?.removeAllRanges()
    passage.onQuote(passage.quote, passage.location)
  }
  return (
    <Button
      ref={button}
      size="sm"
      className={styles.button}
      // The selection stays as long as the button has not been pressed.
      onMouseDown={(event) => event.preventDefault()}
      onKeyDown={({ key }) => {
        if (key === 'Escape') setPassage(null)
      }}
      onClick={quote}
    >
      <TextQuote aria-hidden />
      {t('chat.quoteSelection')}
    </Button>
  )
}

/**
 * Places the button above the selection. It stands below when there is no room, or when the system shows its own menu
 * above.
 */
function placeBeside(range: Range, area: HTMLElement, button: HTMLElement): void {
  const frame = area.getBoundingClientRect()
  const lines = range.getClientRects()
  const [first, last] = [lines[0], lines[lines.length - 1]]
  if (!first || !last) return
  const above = first.top - frame.top - button.offsetHeight - gapPx
  const isBelow = above < gapPx || matchMedia('(pointer: coarse)').matches
  const top = isBelow ? last.bottom - frame.top + gapPx : above
  const left = Math.min((isBelow ? last : first).left - frame.left, frame.width - button.offsetWidth - gapPx)
  button.style.translate = `${Math.max(gapPx, left)}px ${top}px`
  // The button hides when its text is scrolled out of the frame.
  button.style.visibility = top < 0 || top + button.offsetHeight > frame.height ? 'hidden' : ''
}
