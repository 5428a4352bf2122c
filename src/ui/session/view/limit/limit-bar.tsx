/*
 * Draws a finished bar model and turns each press into a command for the caller. Nothing is
 * decided here: texts, variants and order come from the model, and `onCommand` is the single way
 * out. `LimitBar` lays out the buttons, the menu, the line about a deciding session and the hint,
 * and hands the same callback to all of them. No state is kept, so a change shows once the caller
 * passes a new model or hint.
 */
import { ArrowLeftRight, ChevronDown, CircleGauge, Clock, X } from 'lucide-react'
import type { ReactNode } from 'react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { PickerItemText } from '#ui/components/menus/picker.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AutomaticModeSubmenu, type AutomaticModes } from './automatic-mode-submenu.tsx'
import type { LimitAction, LimitBarModel, LimitCommand } from './limit-bar-model.ts'
import type { LimitHint } from './limit-hint.ts'
import styles from './limit-bar.module.css'
import { SettingsHintLine } from './settings-hint-line.tsx'

/**
 * The keys are the values of the model's `icon`; a new value there needs an entry here.
 */
const icons = { swap: ArrowLeftRight, clock: Clock, limit: CircleGauge }

/**
 * `hint` is separate from the model because it is drawn below the card and has its own commands.
 * `automatic` is used just by the submenu in the menu of further ways.
 */
interface LimitBarProps {
  model: LimitBarModel
  hint: LimitHint | null
  automatic: AutomaticModes
  onCommand: (command: LimitCommand) => void
}

/** Says that a usage limit stops the agent, and offers all ways to continue. */
export function LimitBar({ model, hint, automatic, onCommand }: LimitBarProps) {
  const t = useTranslation()
  const { actions, busy, detail, headline, icon, menu, primary, starterDecides, tone } = model
  // Used for the actions and for the primary one, so both are marked as disabled together while a
  // command runs.
  const button = (action: LimitAction) => <LimitButton key={action.id} {...{ action, busy, onCommand }} />
  // Found by its command, not by its place or id, and taken out of the row of text buttons. It is
  // drawn last as a cross and, unlike the others, isn't marked as disabled while busy. Steps
  // without a dismiss action, such as waiting, get no cross.
  const dismiss = actions.find(({ command }) => command.kind === 'dismiss')
  return (
    <section aria-label={t('session.limitBar.label')} data-step={model.step}>
      <NoticeCard
        tone={tone === 'warning' ? 'warning' : 'neutral'}
        icon={icons[icon]}
        title={<span role="status">{headline}</span>}
        actions={
          <>
            {actions.filter((action) => action !== dismiss).map(button)}
            {primary && button(primary)}
            {menu.length > 0 && <MoreWays {...{ menu, busy, automatic, onCommand }} />}
            {dismiss && (
              <IconButton size="xs" label={dismiss.label} onClick={() => onCommand(dismiss.command)}>
                <X aria-hidden />
              </IconButton>
            )}
          </>
        }
      >
        {detail && <p>{detail}</p>}
        {starterDecides && <StarterLine {...starterDecides} onCommand={onCommand} />}
      </NoticeCard>
      {hint && <HintLine hint={hint} onCommand={onCommand} />}
    </section>
  )
}

interface CommandProps {
  onCommand: (command: LimitCommand) => void
}

/**
 * `aria-disabled` is used in place of `disabled`, so the button keeps the focus while a command
 * runs. An `ariaLabel` replaces the visible text for screen readers, which helps when a short
 * label makes sense only next to other text.
 */
function LimitButton({ action, busy, onCommand }: CommandProps & { action: LimitAction; busy: boolean }) {
  const { ariaLabel, command, description, label, variant } = action
  return (
    <OptionalTooltip content={description}>
      <Button
        size="xs"
        variant={variant}
        aria-label={ariaLabel}
        aria-disabled={busy}
        onClick={() => onCommand(command)}
      >
        {label}
      </Button>
    </OptionalTooltip>
  )
}

interface MoreWaysProps extends CommandProps {
  menu: readonly LimitAction[]
  busy: boolean
  automatic: AutomaticModes
}

/**
 * `LimitBar` leaves this out when the menu is empty, and the submenu for the automatic mode goes
 * with it. That is so after an automatic switch, for example. `textValue` lets typing in the menu
 * search the labels without the descriptions.
 */
function MoreWays({ menu, busy, automatic, onCommand }: MoreWaysProps) {
  const t = useTranslation()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button size="xs" variant="secondary" iconOnly aria-label={t('session.limitBar.moreWays')} aria-disabled={busy}>
          <ChevronDown aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" side="top" className={styles.menu}>
        {menu.map(({ command, description, id, label }) => (
          <DropdownMenuItem key={id} textValue={label} onSelect={() => onCommand(command)}>
            <PickerItemText name={label} description={description} />
          </DropdownMenuItem>
        ))}
        <DropdownMenuSeparator />
        <AutomaticModeSubmenu automatic={automatic} onCommand={onCommand} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * The model's optional part without its undefined case: `LimitBar` draws the line only when that
 * part exists.
 */
type StarterLineProps = CommandProps & NonNullable<LimitBarModel['starterDecides']>

/**
 * The sentence is shown in any case. The button needs a command, which the model sets together
 * with `openLabel` when the other session can be opened.
 */
const StarterLine = ({ command, onCommand, openLabel, sentence, tip }: StarterLineProps): ReactNode => (
  <p className={styles.line}>
    <span>{sentence}</span>
    {command && (
      <OptionalTooltip content={tip}>
        <Button size="xs" variant="quiet" onClick={() => onCommand(command)}>
          {openLabel}
        </Button>
      </OptionalTooltip>
    )}
  </p>
)

/**
 * A saved choice becomes a line with a link to the settings, and an open offer becomes a group of
 * buttons. The group's name joins label and text, so a screen reader tells what the short answers
 * refer to. The buttons ignore the bar's busy state.
 */
function HintLine({ hint, onCommand }: CommandProps & { hint: LimitHint }) {
  if (hint.kind === 'saved') return <SettingsHintLine hint={hint} onCommand={onCommand} />
  const { choices, label, notNow, text } = hint
  return (
    <div role="group" aria-label={`${label}: ${text}`} className={mergeClassNames(styles.line, styles.hint)}>
      <span>
        <strong>{label}</strong> {text}
      </span>
      {[...choices, notNow].map((action) => (
        <LimitButton key={action.id} action={action} busy={false} onCommand={onCommand} />
      ))}
    </div>
  )
}
