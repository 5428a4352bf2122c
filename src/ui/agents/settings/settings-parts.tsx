/*
 * Draws the building blocks of the agent settings: labelled rows, a searchable menu for one group
 * of options, switches inside a menu, notice cards and a confirmation. The choices themselves live
 * outside: a group or toggle brings its current value and a callback, and a change shows once the
 * owner passes new props. The group's menu keeps just its open state and search text. A group with
 * an on value and one other can become a SettingToggle, which SettingToggleItem then draws as a
 * switch.
 */
import { Check, ChevronDown, RotateCw } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { ShrinkingText } from '#ui/components/fit/fit-stage.tsx'
import { DropdownMenu, DropdownMenuItem, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { PickerItemText, PickerMenuContent } from '#ui/components/menus/picker.tsx'
import { Button, type ButtonProps } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import {
  CommandInput,
  CommandItem,
  CommandItems,
  CommandList,
  matchesSearch,
} from '#ui/components/surfaces/command-list.tsx'
import { SwitchMark } from '#ui/components/surfaces/switch-mark.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SettingsOption } from '#ui/work/agents/agent-options.ts'
import type { SettingsGroup } from './presets.ts'
import styles from './settings.module.css'

interface SettingRowProps {
  label: string
  /** Whether the label stands at the top or in the middle of a tall control. */
  align?: 'top' | 'center'
  children: ReactNode
}

export const SettingRow = ({ label, align = 'center', children }: SettingRowProps) => (
  <div className={mergeClassNames(styles.row, align === 'top' && styles.atTop)}>
    <TruncationTooltip content={label}>
      <span className={styles.label}>{label}</span>
    </TruncationTooltip>
    <div className={styles.control}>{children}</div>
  </div>
)

/** One item for each option, found by its name. */
export const selectItemsFromOptions = (
  options: readonly SettingsOption[],
  selected: string,
  onSelect: (value: string) => void,
): ReactNode[] =>
  options.map(({ description, disabledReason, name, value }) => (
    <CommandItem key={value} value={name} disabled={disabledReason !== undefined} onSelect={() => onSelect(value)}>
      <PickerItemText
        name={disabledReason === undefined ? name : `${name} · ${disabledReason}`}
        description={description}
      />
      {value === selected && <Check aria-hidden className={iconClass()} />}
    </CommandItem>
  ))

interface SettingsGroupDropdownProps extends Pick<ButtonProps, 'variant' | 'size'> {
  group: SettingsGroup
  /** Draws the menu's items in place of the plain options, such as agents with their accounts. */
  renderItems?: (search: string, close: () => void) => ReactNode
}

/** A searchable menu of one group. */
export function SettingsGroupDropdown({
  group,
  renderItems,
  variant = 'secondary',
  size = 'sm',
}: SettingsGroupDropdownProps) {
  const t = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  // When unavailable is set, its text becomes the button's title and the button is marked
  // aria-disabled; the disabled attribute isn't set here.
  const { label, meaning, onSelect, options, reselects, selected, selectedLabel, unavailable } = group
  // Also handed to renderItems, whose items have to close the menu themselves because they bypass
  // choose. If renderItems gives null or undefined, the plain options are drawn instead.
  const close = () => setOpen(false)
  // A selectedLabel wins over the option's own name, and a selected value that no option carries
  // is shown as it is: 'gone' reads "gone".
  const name = selectedLabel ?? options.find(({ value }) => value === selected)?.name ?? selected
  // The filter drops a missing or empty part, so the dot stands only between two texts.
  const shown = [name, meaning].filter(Boolean).join(' · ')
  const found = options.filter(({ name }) => matchesSearch(name, search))
  const choose = (value: string) => {
    close()
    // Picking the selected value again normally just closes the menu. A selectedLabel lifts that:
    // an edited preset still has the value 'p' under the label "Careful (changed)", and picking it
    // again must reach onSelect so that it can be applied afresh.
    if (reselects || value !== selected || selectedLabel !== undefined) onSelect(value)
  }
  return (
    <DropdownMenu
      open={isOpen}
      onOpenChange={(open) => {
        setOpen(open)
        // close() changes the open state alone, so a search left over from a choice is cleared
        // here at the next opening.
        setSearch('')
      }}
    >
      <DropdownMenuTrigger asChild>
        <Button
          variant={variant}
          size={size}
          aria-label={`${label}: ${shown}`}
          title={unavailable}
          aria-disabled={unavailable !== undefined}
          className={styles.trigger}
        >
          <ShrinkingText from={5} floorClassName={styles.shortest} className={styles.cut}>
            {shown}
          </ShrinkingText>
          <ChevronDown aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <PickerMenuContent align="end" side="bottom" className={styles.menu}>
        <CommandList filtersItself>
          <CommandInput
            aria-label={label}
            placeholder={t('composer.settings.search')}
            value={search}
            onValueChange={setSearch}
          />
          <CommandItems aria-label={label}>
            {renderItems?.(search, close) ??
              (found.length > 0 ? (
                selectItemsFromOptions(found, selected, choose)
              ) : (
                <p className={styles.empty}>{t('composer.settings.noResults')}</p>
              ))}
          </CommandItems>
        </CommandList>
      </PickerMenuContent>
    </DropdownMenu>
  )
}

export interface SettingToggle {
  key: string
  name: string
  description?: string | undefined
  checked: boolean
  /**
   * SettingToggleItem doesn't call onChange while this is true, and draws the row as barred.
   */
  disabled?: boolean
  /** Turning it on opens a confirmation, so the menu closes. */
  confirmOn?: boolean
  /**
   * Gets the wanted state, not the present one: a press on a switch that is on passes false.
   */
  onChange: (checked: boolean) => void
}

/** Turns a group of two values into a switch; answers nothing for a group with more options. */
export function booleanGroupToggle({
  id,
  label,
  onSelect,
  options,
  selected,
}: SettingsGroup): SettingToggle | undefined {
  // The on value is known by its spelling in any case, so 'True' and 'on' both count. The option's
  // name plays no part.
  const on = options.find(({ value }) => onValues.has(value.toLowerCase()))
  // The other option counts as off whatever its value is; the order of the two doesn't matter.
  const off = options.find((option) => option !== on)
  // A single option leaves off undefined, and two values such as 'low' and 'high' leave on
  // undefined. With on, off and 'auto', a switch would hide the third, so that group gets none
  // either.
  if (!on || !off || options.length > 2) return undefined
  const checked = selected === on.value
  // A reason against the on value bars the switch only while it is off, so one that is already on
  // can still be turned off. The reason then replaces the description.
  const isBarred = on.disabledReason !== undefined && !checked
  return {
    key: `group:${id}`,
    name: label,
    description: isBarred ? on.disabledReason : on.description,
    checked,
    disabled: isBarred,
    // The option's value is passed on in its own spelling, so 'True' stays 'True'.
    onChange: (next) => onSelect(next ? on.value : off.value),
  }
}

/**
 * Entries must be in lower case, since booleanGroupToggle lowers a value before it looks here.
 */
const onValues = new Set(['on', 'true', 'yes', 'enabled'])

/** A switch inside a menu, which stays open. */
export const SettingToggleItem = ({ toggle }: { toggle: SettingToggle }) => {
  const { checked, confirmOn = false, description, disabled = false, name, onChange } = toggle
  return (
    <DropdownMenuItem
      role="menuitemcheckbox"
      aria-checked={checked}
      aria-disabled={disabled}
      textValue={name}
      className={mergeClassNames(disabled && styles.barred)}
      onSelect={(event) => {
        // Preventing the default keeps the menu open. It closes only when a switch with confirmOn
        // is about to go on; turning that switch off or pressing a barred one leaves it open.
        if (!confirmOn || checked || disabled) event.preventDefault()
        // The item is merely marked with aria-disabled, so a press on a barred switch still
        // arrives and has to be dropped here.
        if (!disabled) onChange(!checked)
      }}
    >
      <PickerItemText name={name} description={description} />
      <SwitchMark checked={checked} />
    </DropdownMenuItem>
  )
}

interface ComposerNoticeCardProps {
  icon: IconComponent
  title: ReactNode
  action?: ReactNode
  /**
   * Screen readers announce a 'status' when they are idle and an 'alert' at once; a 'note' isn't a
   * live region.
   */
  role: 'status' | 'alert' | 'note'
  children?: ReactNode
}

/**
 * The icon is renamed with a capital because JSX takes a lower-case tag for an HTML element.
 */
export const ComposerNoticeCard = ({ icon: Icon, title, action, role, children }: ComposerNoticeCardProps) => (
  <div role={role} className={styles.notice}>
    <Icon aria-hidden className={iconClass()} />
    <div>
      <p>{title}</p>
      {children}
    </div>
    {action}
  </div>
)

export interface McpRestart {
  pendingCount: number
  /**
   * While true, the button is disabled, so a second press can't ask for another restart, and its
   * label changes.
   */
  restarting: boolean
  onRestart: () => void
}

/** Says that switched servers take effect only when the agent restarts, and offers that. */
export function McpRestartRow({ pendingCount: count, restarting, onRestart }: McpRestart) {
  const t = useTranslation()
  return (
    <ComposerNoticeCard
      role="status"
      icon={RotateCw}
      title={t('composer.settings.mcp.restart', { count })}
      action={
        <Button size="xs" disabled={restarting} onClick={onRestart}>
          {t(restarting ? 'composer.settings.mcp.restarting' : 'composer.settings.mcp.restartAction')}
        </Button>
      }
    />
  )
}

interface NewSessionConfirmProps {
  /** Why the conversation itself can't go on that way. */
  reason: string
  /**
   * Runs from the primary button, which takes the focus when the group appears, so Enter confirms
   * straight away.
   */
  onContinue: () => void
  onBack: () => void
}

/** Asks before a choice that starts another session in place of going on with this one. */
export function NewSessionConfirm({ reason, onContinue, onBack }: NewSessionConfirmProps) {
  const t = useTranslation()
  return (
    <div role="group" aria-label={t('composer.agentPicker.continueInNewSession')} className={styles.confirm}>
      <p>{reason}</p>
      <p>{t('composer.agentPicker.draftMoves')}</p>
      <div>
        <Button size="sm" variant="quiet" onClick={onBack}>
          {t('composer.agentPicker.back')}
        </Button>
        {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- it takes the place of what was chosen */}
        <Button size="sm" variant="primary" autoFocus onClick={onContinue}>
          {t('composer.agentPicker.continueInNewSession')}
        </Button>
      </div>
    </div>
  )
}
