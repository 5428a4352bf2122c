import { ArrowUp, ChevronDown } from 'lucide-react'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { isUsingTouch } from '#ui/components/menus/keyboard-mode.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../composer.module.css'
import type { SendAction, SendVerb } from './composer-actions.ts'

export interface SendControlProps {
  /** There is nothing to send, or no session to take it. */
  disabled: boolean
  label: string
  /** The keys that do the same as the button. */
  shortcut: string
  onSend: (action: SendAction) => void
  /** The ways to send. The first one is the button's own, and the others are in its menu. */
  verbs?: readonly SendVerb[]
  actions?: readonly PromptPreset[]
  /** Saved prompts can't be sent now. They need no text, so this can differ from `disabled`. */
  actionsDisabled?: boolean
  /** Stops the running turn, and sends the prompt at once. */
  onInterruptAndSend?: (() => void) | undefined
}

export function SendControl({
  disabled,
  label,
  shortcut,
  onSend,
  verbs = [],
  actions = [],
  actionsDisabled = false,
  onInterruptAndSend,
}: SendControlProps) {
  const t = useTranslation()
  const hasMenu = verbs.length > 1 || actions.length > 0 || onInterruptAndSend !== undefined
  return (
    <div className={styles.sendControl}>
      <Tooltip>
        <TooltipTrigger asChild>
          <Button
            variant="primary"
            size="sm"
            iconOnly
            aria-label={label}
            // A button that is `disabled` would lose the focus when sending empties the text.
            aria-disabled={disabled}
            // Whoever sends with the mouse writes on. A phone's keyboard would cover what the agent says.
            onMouseDown={(event) => {
              const composer = event.currentTarget.closest('[data-slot="prompt-composer"]')
              if (composer?.querySelector('[role="textbox"]:focus') && !isUsingTouch()) event.preventDefault()
            }}
            onClick={() => onSend({ kind: 'send' })}
          >
            <ArrowUp aria-hidden />
          </Button>
        </TooltipTrigger>
        <TooltipContent>
          <span className={styles.tip}>
            {label}
            <Keycaps parts={comboKeycaps(shortcut, { isMac: isMacPlatform(), t })} size="sm" />
          </span>
        </TooltipContent>
      </Tooltip>
      {hasMenu && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="ghost" size="sm" iconOnly aria-label={t('composer.send.more')} className={styles.sendMore}>
              <ChevronDown aria-hidden />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end" side="top">
            {verbs.map((verb) => (
              <DropdownMenuItem
                key={verb.label}
                disabled={disabled}
                shortcut={verb.shortcut}
                onSelect={() => onSend(verb.action)}
              >
                {t(verb.label)}
              </DropdownMenuItem>
            ))}
            {onInterruptAndSend && (
              <DropdownMenuItem shortcut="chat-interrupt-and-send" onSelect={onInterruptAndSend}>
                {t('composer.send.interrupt')}
              </DropdownMenuItem>
            )}
            {actions.length > 0 && (
              <>
                <DropdownMenuSeparator />
                <DropdownMenuLabel>{t('composer.actions')}</DropdownMenuLabel>
                {actions.map((action) => (
                  <DropdownMenuItem
                    key={action.id}
                    disabled={actionsDisabled}
                    onSelect={() => onSend({ kind: 'action', action })}
                  >
                    {action.title}
                  </DropdownMenuItem>
                ))}
              </>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </div>
  )
}
