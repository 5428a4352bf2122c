import { useEffect } from 'react'
import { settings } from '#contract/settings/values.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { quoteFontNames } from './font-names.ts'

const defaultSize = 13
const defaultFamily = 'var(--font-mono)'

const codeLineHeight = (size: number): number => Math.round(size * 1.55)

/** Keeps the person's code font on the root of the page, with the width of one character for what is aligned to it. */
export function useCodeFontVariables(): void {
  const size = readSize(useSettingWithLocal(settings['code.font-size'].key).value)
  const family = readFamily(useSettingWithLocal(settings['code.font-family'].key).value)

  useEffect(() => {
    const { style } = document.documentElement
    const variables = {
      '--diffs-font-family': family,
      '--code-font-family': family,
      '--diffs-font-size': `${size}px`,
      '--diffs-line-height': `${codeLineHeight(size)}px`,
    }
    for (const [name, value] of Object.entries(variables)) style.setProperty(name, value)
    const stopMeasuring = watchCharacterWidth(family, size, (width) => style.setProperty('--code-ch', `${width}px`))
    return () => {
      stopMeasuring()
      for (const name of [...Object.keys(variables), '--code-ch']) style.removeProperty(name)
    }
  }, [size, family])
}

function readSize(value: unknown): number {
  const { min, max } = settings['code.font-size'].type
  return typeof value === 'number' && value >= min && value <= max ? value : defaultSize
}

/** A family that this computer lacks gives way to the usual ones. */
function readFamily(value: unknown): string {
  const own = typeof value === 'string' && quoteFontNames(value)
  return own ? `${own}, ${defaultFamily}` : defaultFamily
}

/** Hears the width again when the font arrives late or the page is zoomed. */
function watchCharacterWidth(family: string, size: number, onWidth: (width: number) => void): () => void {
  const count = 100
  const ruler = document.createElement('span')
  ruler.textContent = '0'.repeat(count)
  ruler.ariaHidden = 'true'
  Object.assign(ruler.style, {
    position: 'fixed',
    visibility: 'hidden',
    pointerEvents: 'none',
    whiteSpace: 'pre',
    font: `${size}px ${family}`,
  })
  document.body.append(ruler)
  const measure = () => onWidth(ruler.getBoundingClientRect().width / count)
  measure()
  const observer = new ResizeObserver(measure)
  observer.observe(ruler)
  return () => {
    observer.disconnect()
    ruler.remove()
  }
}
