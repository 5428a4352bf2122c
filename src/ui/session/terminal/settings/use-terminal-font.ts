import { useEffect, useMemo, useState } from 'react'
import { settings } from '#contract/settings/values.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'

export interface TerminalFont {
  family: string
  /** In pixels. */
  size: number
  lineHeight: number
}

const defaultSize = 13
const defaultLineHeight = 1.2

/** The font of terminals. It is another object once the font has been loaded, since widgets measure it only then. */
export function useTerminalFont(): TerminalFont {
  const ownFamily = useSettingWithLocal(settings['terminal.font-family'].key).value
  const size = numberOr(useSettingWithLocal(settings['terminal.font-size'].key).value, defaultSize)
  const lineHeight = numberOr(useSettingWithLocal(settings['terminal.line-height'].key).value, defaultLineHeight)
  const [loads, setLoads] = useState(0)
  const font = useMemo(
    () => ({ family: familyStack(ownFamily), size, lineHeight, loads }),
    [ownFamily, size, lineHeight, loads],
  )
  useEffect(() => {
    const text = `${font.size}px ${font.family}`
    if (document.fonts.check(text)) return
    let isCurrent = true
    void document.fonts.load(text).then(() => isCurrent && setLoads((count) => count + 1))
    return () => void (isCurrent = false)
  }, [font])
  return font
}

const numberOr = (value: unknown, fallback: number) => (typeof value === 'number' ? value : fallback)

/** A font that this computer lacks gives way to the usual ones. */
function familyStack(value: unknown): string {
  const usual = getComputedStyle(document.documentElement).getPropertyValue('--font-mono') || 'monospace'
  const own = typeof value === 'string' ? value.trim() : ''
  return own && CSS.supports('font-family', own) ? `${own}, ${usual}` : usual
}
