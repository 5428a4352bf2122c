/*
 * Builds and shows the submenu that picks what happens at the next limit. One function turns the
 * list of fallback modes into translated data, and the component draws that as a radio group with
 * a settings item below. Neither changes the mode: a pick only sends a command through onCommand,
 * and the mark follows the mode that is passed in.
 */
import {
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { PickerItemText } from '#ui/components/menus/picker.tsx'
import { limitFallbackModes } from '#contract/settings/choices.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { LimitCommand, LimitMode } from './limit-bar-model.ts'

/** What Orvane can do by itself at the next limit. */
export interface AutomaticModes {
  label: string
  mode: LimitMode
  choices: readonly { mode: LimitMode; label: string; description: string }[]
  settings: { label: string; command: LimitCommand }
}

/**
 * Each mode needs two texts, one under its own key and one under that key with Help at the end.
 */
export const automaticModes = (t: Translator, mode: LimitMode): AutomaticModes => ({
  label: t('session.limitBar.hintLabel'),
  mode,
  choices: limitFallbackModes.map((choice) => ({
    mode: choice,
    label: t(`settings.limitFallback.setting.${choice}`),
    description: t(`settings.limitFallback.setting.${choice}Help`),
  })),
  settings: { label: t('session.limitBar.limitSettings'), command: { kind: 'limitSettings' } },
})

interface AutomaticModeSubmenuProps {
  automatic: AutomaticModes
  onCommand: (command: LimitCommand) => void
}

export const AutomaticModeSubmenu = ({
  automatic: { choices, label, mode, settings },
  onCommand,
}: AutomaticModeSubmenuProps) => (
  <DropdownMenuSub>
    <DropdownMenuSubTrigger>{label}</DropdownMenuSubTrigger>
    <DropdownMenuSubContent>
      <DropdownMenuRadioGroup
        value={mode}
        onValueChange={(value) => {
          // The group hands back a plain string, so it is looked up among the choices to get a
          // typed mode; a value that isn't there sends nothing.
          const choice = choices.find((each) => each.mode === value)
          if (choice) onCommand({ kind: 'setMode', mode: choice.mode })
        }}
      >
        {choices.map((choice) => (
          <DropdownMenuRadioItem key={choice.mode} value={choice.mode} textValue={choice.label}>
            <PickerItemText name={choice.label} description={choice.description} />
          </DropdownMenuRadioItem>
        ))}
      </DropdownMenuRadioGroup>
      <DropdownMenuSeparator />
      <DropdownMenuItem handsOffFocus onSelect={() => onCommand(settings.command)}>
        {settings.label}
      </DropdownMenuItem>
    </DropdownMenuSubContent>
  </DropdownMenuSub>
)
