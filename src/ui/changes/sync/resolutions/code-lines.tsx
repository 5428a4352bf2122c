/*
 * Draws pieces of a file as numbered, highlighted lines and keeps long content short. SideView
 * puts a note in place of an empty side and passes anything else on to CodeLines. CollapsibleFrame
 * accepts any children: it compares the height of its content with that of its body, and offers a
 * toggle only where the content doesn't fit.
 */
import { useEffect, useId, useRef, useState, type ReactNode } from 'react'
import { HighlightedLine } from '#ui/components/code-blocks/highlighted-code.tsx'
import { useHighlightedCode } from '#ui/components/code-blocks/use-highlighted-code.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './resolutions.module.css'

interface CodeLinesProps {
  /** The file's path, which chooses the language. */
  path: string
  text: string
  /** The number of the first line. */
  startLine: number
  tone?: 'ours' | 'theirs' | 'base' | undefined
  /** Only there to show the place. */
  dimmed?: boolean
}

/** Numbered lines of a file. */
export function CodeLines({ path, text, startLine, tone, dimmed = false }: CodeLinesProps) {
  // The text after the last dot names the language, so `a.test.ts` gives `ts`. A path without a
  // dot is passed whole.
  const lines = useHighlightedCode(text, path.split('.').at(-1))
  return (
    <div className={mergeClassNames(styles.lines, tone && styles[tone], dimmed && styles.dimmed)}>
      {lines.map((line, index) => (
        <div key={index} className={styles.line}>
          <span aria-hidden className={styles.number}>
            {startLine + index}
          </span>
          <span>{line.length > 0 ? <HighlightedLine line={line} /> : ' '}</span>
        </div>
      ))}
    </div>
  )
}

/** What one side of a conflict had. */
export function SideView({ text, ...lines }: CodeLinesProps) {
  const t = useTranslation()
  return text === '' ? (
    <p className={styles.emptySide}>{t('sync.update.ai.view.emptySide')}</p>
  ) : (
    <CodeLines {...lines} text={text} />
  )
}

/** Long content scrolls in a few lines' height until somebody wants to see all of it. */
export function CollapsibleFrame({ children, actions }: { children: ReactNode; actions?: ReactNode }) {
  const t = useTranslation()
  const id = useId()
  const [isExpanded, setExpanded] = useState(false)
  const [overflows, setOverflows] = useState(false)
  const body = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // Measured only while collapsed. An expanded body is as tall as its content, so measuring it
    // would clear `overflows` and take away the button that collapses it again.
    if (isExpanded || !body.current || !content.current) return
    // Both heights are rounded to whole pixels, so a difference of one doesn't count: 121 in a
    // body of 120 fits, 122 overflows.
    const measure = () => setOverflows(content.current!.offsetHeight > body.current!.clientHeight + 1)
    // The observer also reports once when it starts to observe, which gives the first measurement.
    // Watching the content catches children that change later.
    const sizes = new ResizeObserver(measure)
    sizes.observe(body.current)
    sizes.observe(content.current)
    return () => sizes.disconnect()
  }, [isExpanded])
  return (
    <div className={styles.frame}>
      <div ref={body} id={id} className={mergeClassNames(styles.frameBody, !isExpanded && styles.collapsed)}>
        <div ref={content}>{children}</div>
      </div>
      {(actions || overflows) && (
        <div className={styles.frameActions}>
          {actions}
          {overflows && (
            <Button
              size="xs"
              variant="ghost"
              aria-controls={id}
              aria-expanded={isExpanded}
              onClick={() => setExpanded(!isExpanded)}
            >
              {t(isExpanded ? 'sync.update.ai.view.collapse' : 'sync.update.ai.view.showAll')}
            </Button>
          )}
        </div>
      )}
    </div>
  )
}
