/*
 * Draws the checkbox of a row, with a tooltip for the cases that need explaining: staging under
 * way, or a row staged in part. What is staged comes from outside and a click only reports back;
 * the state kept here is whether the tooltip is wanted.
 */
import { useState } from 'react'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { RowStageState } from '../staging/staging-model.ts'
import styles from './list.module.css'

interface StageCheckboxProps {
  state: RowStageState
  isFolder: boolean
  label: string
  onToggle: () => void
}

/** Says whether a row is staged, and changes it. The list's own key does the same, so it is no tab stop. */
export function StageCheckbox({ state: { checked, partly, busy }, isFolder, label, onToggle }: StageCheckboxProps) {
  const t = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // Being busy outranks being partly staged, since it is why a click does nothing right now.
  const tip = busy
    ? t('changesOverlay.stagingBusy')
    : partly
      ? t(isFolder ? 'changesOverlay.partlyStagedFolder' : 'changesOverlay.partlyStagedFile')
      : undefined
  // `isOpen` follows the pointer even when there is no tip. A row that turns busy under the
  // pointer therefore explains itself at once, and no empty tooltip opens.
  return (
    <Tooltip open={isOpen && tip !== undefined} onOpenChange={setOpen}>
      <TooltipTrigger asChild>
        <Checkbox
          size="sm"
          hollow={checked === 'mixed'}
          checked={checked}
          tabIndex={-1}
          aria-label={label}
          aria-disabled={busy || undefined}
          className={mergeClassNames(busy && styles.busy)}
          onPointerEnter={() => setOpen(true)}
          onPointerLeave={() => setOpen(false)}
          onBlur={() => setOpen(false)}
          onCheckedChange={() => !busy && onToggle()}
        />
      </TooltipTrigger>
      <TooltipContent>{tip}</TooltipContent>
    </Tooltip>
  )
}
