import { PanelLeft } from 'lucide-react'
import { ToolbarIconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { listCollapsed } from '../page/list-collapsed.ts'
import type { OpenPanels } from '../page/use-open-panels.ts'

interface ListToggleProps {
  itemId: string
  panels: Pick<OpenPanels, 'open' | 'soloId'>
}

/** Hides the list to the left of what is open, and brings it back. It stands in the first column. */
export function ListToggle({ itemId, panels: { open, soloId } }: ListToggleProps) {
  const t = useTranslation()
  const isHidden = usePageValue(listCollapsed)
  if (open[0] !== itemId || soloId !== null) return null
  return (
    <ToolbarIconButton
      aria-pressed={!isHidden}
      icon={PanelLeft}
      label={t('hotkey.toggle-dashboard-list')}
      shortcut="toggle-dashboard-list"
      onClick={() => listCollapsed.update((now) => !now)}
    />
  )
}
