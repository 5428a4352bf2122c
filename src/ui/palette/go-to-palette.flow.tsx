/*
 * Shows the palette in a sheet on compact layouts and in a dialog elsewhere, with the same content
 * in both. `mode` decides the first tab and `typed` the first text. Either frame is open for as
 * long as it is mounted, so closing it means that the owner reacts to `onClose` by taking it away.
 */
import { PaletteDialog } from '#ui/components/primitives/dialog/palette-dialog.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PaletteSheet } from '#ui/shell/commands/palette-sheet.tsx'
import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { Palette } from './view/palette.tsx'

export default function GoToPalette({ mode, typed, onClose }: FlowProps['go-to-palette']) {
  const t = useTranslation()
  const isPhone = useCompactLayout()
  const palette = <Palette firstTab={mode === 'files' ? 'files' : 'all'} firstText={typed} onClose={onClose} />
  const onOpenChange = (open: boolean) => !open && onClose()
  if (isPhone) {
    return (
      <PaletteSheet open onOpenChange={onOpenChange}>
        {palette}
      </PaletteSheet>
    )
  }
  return (
    <PaletteDialog open onOpenChange={onOpenChange} title={t('goToAll.title')} description={t('goToAll.description')}>
      {palette}
    </PaletteDialog>
  )
}
