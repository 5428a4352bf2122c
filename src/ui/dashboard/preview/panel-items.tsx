/*
 * Draws the menu entries for a whole column. The `Item` to draw them with is passed in, so the
 * same entries fit menus of different kinds. Each entry calls a method of `panels`, and its icon
 * and text name what choosing it will bring about, not what holds now.
 */
import { ArrowLeft, ArrowRight, Columns3, LayoutGrid, Maximize2, Minimize2, Pin, PinOff } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import type { OpenPanels } from '../page/use-open-panels.ts'

interface PanelItemsProps {
  /**
   * The id by which the column is found among the open, pinned and solo ones.
   */
  taskId: string
  panels: OpenPanels
  parts: MenuParts
}

/** What can be done with a column as a whole. */
export function PanelItems({ taskId, panels, parts: { Item } }: PanelItemsProps) {
  const t = useTranslation()
  const { open, pinned, soloId, formation } = panels
  // The place decides on the two moves: of three columns, the first can go only to the right, the
  // second both ways and the third only to the left.
  const place = open.indexOf(taskId)
  const [isPinned, isAlone] = [pinned.includes(taskId), soloId === taskId]
  // Shows the formation that the switch leads to; the entry itself appears only with at least two
  // open columns.
  const FormationIcon = formation === 'grid' ? Columns3 : LayoutGrid
  const [PinIcon, SoloIcon] = [isPinned ? PinOff : Pin, isAlone ? Minimize2 : Maximize2]
  return (
    <>
      <Item onSelect={() => panels.togglePin(taskId)}>
        <PinIcon aria-hidden className={iconClass()} />
        {t(isPinned ? 'dashboard.preview.unpin' : 'dashboard.panels.pin')}
      </Item>
      <Item onSelect={() => panels.toggleSolo(taskId)}>
        <SoloIcon aria-hidden className={iconClass()} />
        {t(isAlone ? 'dashboard.preview.unsolo' : 'dashboard.preview.solo')}
      </Item>
      {open.length > 1 && (
        <Item onSelect={panels.toggleFormation}>
          <FormationIcon aria-hidden className={iconClass()} />
          {t(formation === 'grid' ? 'dashboard.panels.strip' : 'dashboard.panels.grid')}
        </Item>
      )}
      {place > 0 && (
        <Item onSelect={() => panels.move(taskId, -1)}>
          <ArrowLeft aria-hidden className={iconClass()} />
          {t('dashboard.panels.moveLeft')}
        </Item>
      )}
      {place < open.length - 1 && (
        <Item onSelect={() => panels.move(taskId, 1)}>
          <ArrowRight aria-hidden className={iconClass()} />
          {t('dashboard.panels.moveRight')}
        </Item>
      )}
    </>
  )
}
