import { useEffect, useMemo, useState } from 'react'
import { settings } from '#contract/settings/values.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { quoteFontNames } from '#ui/shell/theme/apply/font-names.ts'

export interface TerminalFont {
  family: string
  /** The size in pixels. */
  size: number
  lineHeight: number
  /** False while the font is loaded, when it isn't known yet how many characters fit. */
  isLoaded: boolean
}

const defaultSize = 13
const defaultLineHeight = 1.2

/** The font of terminals. */
export function useTerminalFont(): TerminalFont {
  const ownFamily = useSettingWithLocal(settings['terminal.font-family'].key).value
  const size = numberOr(useSettingWithLocal(settings['terminal.font-size'].key).value, defaultSize)
  const lineHeight = numberOr(useSettingWithLocal(settings['terminal.line-height'].key).value, defaultLineHeight)
  const family = useMemo(() => familyStack(ownFamily), [ownFamily])
  const text = `${size}px ${family}`
  const [loaded, setLoaded] = useState<string>()
  const isLoaded = loaded === text || document.fonts.check(text)
  useEffect(() => {
    if (isLoaded) return
    let isCurrent = true
    // If the font can't be loaded, the browser takes the next one of the family list.
    void document.fonts
      .load(text)
      .catch(() => {})
      .then(() => isCurrent && setLoaded(text))
    return () => void (isCurrent = false)
  }, [text, isLoaded])
  return useMemo(() => ({ family, size, lineHeight, isLoaded }), [family, size, lineHeight, isLoaded])
}

const numberOr = (value: unknown, fallback: number) => (typeof value === 'number' ? value : fallback)

/** The CSS font family: the chosen font, and the default ones in case this computer lacks it. */
function familyStack(value: unknown): string {
  const usual = getComputedStyle(document.documentElement).getPropertyValue('--font-mono') || 'monospace'
  const own = typeof value === 'string' && quoteFontNames(value)
  return own ? `${own}, ${usual}` : usual
}
