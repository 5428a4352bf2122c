import { useEffect, useEffectEvent } from 'react'
import { parseTerminalColours, terminalColoursKey } from '#common/terminal/colours.ts'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useTheme } from '#ui/shell/theme/apply/theme-provider.tsx'
import { terminalTheme } from './terminal-theme.ts'

/**
 * Stores the terminal colours in the settings. Programs ask for them when they start, before a page shows their
 * terminal, and then the back end answers.
 */
function TerminalColours() {
  const theme = useTheme()
  const stored = useSettingWithLocal(terminalColoursKey)
  const { mutate } = useSetSetting()
  const keep = useEffectEvent(() => {
    const { foreground, background } = terminalTheme(theme)
    const colours = parseTerminalColours({ foreground, background })
    const known = parseTerminalColours(stored.value)
    if (!colours || (known?.foreground === colours.foreground && known.background === colours.background)) return
    mutate({ key: terminalColoursKey, value: JSON.stringify(colours) })
  })
  // The stored setting is no dependency: two windows in two themes would overwrite each other without end.
  useEffect(() => {
    if (stored.loaded) keep()
  }, [theme, stored.loaded])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: TerminalColours } satisfies HostSlot
