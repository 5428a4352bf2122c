/*
 * Offers the way from a read-only commit to the editable working copy: a button that switches
 * there and back, and a popover for somebody who types into the commit. Both take their shortcut
 * from the same command, so a changed key binding shows in the two places. The parent owns whether
 * editing is on and whether the hint is open; these components only report what was asked for.
 */
import { Pencil, PencilOff } from 'lucide-react'
import { useRef } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ariaKeyShortcuts } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { useEffectiveCombo } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { isMacPlatform, matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { ShortcutLabel } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { Popover, PopoverAnchor, PopoverContent } from '#ui/components/primitives/popover/popover.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './pane.module.css'

const editCommand = 'changes-edit-working-copy'

interface EditWorkingCopyButtonProps {
  isEditing: boolean
  onClick: () => void
}

/** Leads from a commit to the file on disk, where it can be edited, and back. */
export function EditWorkingCopyButton({ isEditing, onClick }: EditWorkingCopyButtonProps) {
  const t = useTranslation()
  // Null when the command has no keys; the button then announces no shortcut.
  const combo = useEffectiveCombo(editCommand)
  const label = t(isEditing ? 'changesOverlay.stopEditingWorkingCopy' : 'changesOverlay.editWorkingCopy')
  const Icon = isEditing ? PencilOff : Pencil
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="xs"
          aria-label={label}
          aria-keyshortcuts={combo ? ariaKeyShortcuts(combo, isMacPlatform()) : undefined}
          onClick={onClick}
        >
          <Icon aria-hidden className={iconClass('sm')} />
          <span className={styles.short}>
            {t(isEditing ? 'changesOverlay.stopEditingShort' : 'changesOverlay.editShort')}
          </span>
        </Button>
      </TooltipTrigger>
      <TooltipContent>
        <ShortcutLabel shortcut={editCommand}>{label}</ShortcutLabel>
      </TooltipContent>
    </Tooltip>
  )
}

interface ReadOnlyTypingHintProps {
  open: boolean
  /**
   * Called when the popover asks to close. The parent must then pass `open` as false, as the hint
   * keeps no state of its own for it.
   */
  onClose: () => void
  /**
   * Reached by the button and by the shortcut alike.
   */
  onEdit: () => void
  /** Gives the focus back to the code that the person was typing into. */
  returnFocus: () => void
}

/** Says why nothing happens when somebody types into a commit, and leads to where it would. */
export function ReadOnlyTypingHint({ open, onClose, onEdit, returnFocus }: ReadOnlyTypingHintProps) {
  const t = useTranslation()
  const combo = useEffectiveCombo(editCommand)
  // A ref, because the handler that runs on closing must see the value at once, and setting it
  // needs no render.
  const isEscaping = useRef(false)
  const text = t('changesOverlay.readOnlyTypingHint')
  return (
    <Popover open={open} onOpenChange={(next) => !next && onClose()}>
      <PopoverAnchor asChild>
        <div className={styles.strip} />
      </PopoverAnchor>
      <PopoverContent
        aria-label={text}
        onKeyDown={(event) => {
          // Handles the edit command's keys while the focus is inside the hint. Repeats from a key
          // held down are skipped, so one press leads to one `onEdit`.
          if (event.repeat || combo === null || !matchesCombo(event.nativeEvent, combo)) return
          event.preventDefault()
          onEdit()
        }}
        onEscapeKeyDown={() => (isEscaping.current = true)}
        onCloseAutoFocus={(event) => {
          // Stops the popover from placing the focus itself; the next line decides instead.
          event.preventDefault()
          // Escape means going back to the code, and so does a focus that would otherwise be
          // nowhere. If the person clicked into something else, the focus stays there.
          if (isEscaping.current || isFocusLost()) returnFocus()
          // Cleared after each close, or a later close by a click would count as an Escape and
          // pull the focus back.
          isEscaping.current = false
        }}
      >
        <div className={styles.hint}>
          <span>{text}</span>
          <Button size="sm" onClick={onEdit}>
            <ShortcutLabel shortcut={editCommand}>{t('changesOverlay.editWorkingCopy')}</ShortcutLabel>
          </Button>
        </div>
      </PopoverContent>
    </Popover>
  )
}
