import { useEffect, useState } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './markdown.module.css'

type DrawFormula = (source: string, element: HTMLElement, isDisplayed: boolean) => void

let drawFormula: DrawFormula | undefined

async function loadFormulas(): Promise<DrawFormula> {
  const [{ default: katex }] = await Promise.all([import('katex'), import('katex/dist/katex.min.css')])
  drawFormula = (source, element, displayMode) =>
    katex.render(source, element, {
      displayMode,
      throwOnError: false,
      errorColor: 'currentColor',
      maxSize: 20,
      strict: 'ignore',
    })
  return drawFormula
}

/** Longer ones are no formulas that somebody reads. */
const longestFormula = 5_000

export interface FormulaProps {
  source: string
  isDisplayed: boolean
}

/** A formula as it is set in books; until that is loaded, as it was written. */
export function Formula({ source, isDisplayed }: FormulaProps) {
  const [draw, setDraw] = useState<DrawFormula | undefined>(() => drawFormula)
  const isMissing = !draw && source.length <= longestFormula
  useEffect(() => {
    if (!isMissing) return
    let isCurrent = true
    const load = async () => {
      const loaded = await loadFormulas()
      if (isCurrent) setDraw(() => loaded)
    }
    logFailure('loading formulas', load())
    return () => void (isCurrent = false)
  }, [isMissing])

  const className = mergeClassNames(styles.formula, isDisplayed && styles.displayed)
  if (!draw || source.length > longestFormula) return <span className={className}>{source}</span>
  // Without children: what is in there belongs to the formula's own drawing.
  return (
    <span
      key={source}
      className={className}
      ref={(element) => {
        if (element) draw(source, element, isDisplayed)
      }}
    />
  )
}
