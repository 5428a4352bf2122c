import { useLayoutEffect, useRef, useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useHiddenTarget } from '#ui/session/transcript/rows/section-open-state.tsx'
import { cutLines } from './call-output.ts'
import styles from './output-text.module.css'

/** How many lines are drawn before the output is unfolded. */
const firstLines = 500

interface OutputTextProps {
  text: string
  /** Whether the first or the last lines are shown: the end of a command's output mostly matters more. */
  keep: 'start' | 'end'
  /** The id of the section around the output. A match of the search in there unfolds the output. */
  sectionId: string
}

/** Shows the output of a tool. Who has scrolled to its end stays there while more arrives. */
export function OutputText({ text, keep, sectionId }: OutputTextProps) {
  const t = useTranslation()
  const [isWhole, setWhole] = useState(false)
  const { shown, hidden } = cutLines(text, isWhole ? Infinity : firstLines, keep)
  const hiddenText = () => (keep === 'end' ? text.slice(0, -shown.length) : text.slice(shown.length))
  const isLookedFor = useHiddenTarget(sectionId, hiddenText)
  if (hidden > 0 && isLookedFor) setWhole(true)
  const ref = useRef<HTMLPreElement>(null)
  const followsEnd = useRef(keep === 'end')
  useLayoutEffect(() => {
    const { current } = ref
    if (current && followsEnd.current) current.scrollTop = current.scrollHeight
  }, [shown])

  const more = hidden > 0 && (
    <Button variant="ghost" size="xs" aria-expanded={false} onClick={() => setWhole(true)}>
      {t(keep === 'end' ? 'chat.tool.earlierLines' : 'chat.diff.moreLines', {
        count: hidden,
        countText: hidden.toLocaleString(t.locale),
      })}
    </Button>
  )
  return (
    <>
      {keep === 'end' && more}
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- long output is scrolled with the keys */}
      <pre
        ref={ref}
        tabIndex={0}
        className={styles.output}
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          followsEnd.current = scrollHeight - scrollTop - clientHeight < 24
        }}
      >
        {shown}
      </pre>
      {keep === 'start' && more}
    </>
  )
}
