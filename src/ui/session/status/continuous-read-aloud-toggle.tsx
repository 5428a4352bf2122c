/*
 * Switches the continuous reading of one session on and off, from a button or from its context
 * menu. The state lives in the `ContinuousReadAloud` passed in, which names at most one session at
 * a time. The toggle subscribes to it and compares that id with its own, so toggles that share one
 * store agree without knowing of each other.
 */
import { AudioLines } from 'lucide-react'
import { useSyncExternalStore } from 'react'
import {
  ContextMenu,
  ContextMenuCheckboxItem,
  ContextMenuContent,
  ContextMenuTrigger,
} from '#ui/components/menus/context-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './status.module.css'

/** Switches the reading of one session's new replies on and off. */
export interface ContinuousReadAloud {
  /**
   * Passed to React as a bare function, like `sessionId`, so neither may rely on `this`. A new
   * function on every render would make React subscribe again.
   */
  subscribe: (listener: () => void) => () => void
  /** The id of the session that is read; null when none is. */
  sessionId: () => string | null
  start: (sessionId: string) => void
  stop: () => void
}

interface ContinuousReadAloudToggleProps {
  sessionId: string
  readAloud: ContinuousReadAloud
  /** A composer has room for the icon alone. */
  variant: 'composer' | 'toolbar'
}

export function ContinuousReadAloudToggle({ sessionId, readAloud, variant }: ContinuousReadAloudToggleProps) {
  const t = useTranslation()
  // If the store names session 'a', the toggle of 'a' is on and that of 'b' is off. Pressing the
  // one of 'b' then calls `start('b')` without a `stop` before it.
  const isOn = useSyncExternalStore(readAloud.subscribe, readAloud.sessionId) === sessionId
  const toggle = () => (isOn ? readAloud.stop() : readAloud.start(sessionId))
  const label = t('chat.readAloud.continuous')
  // Without visible text, the label moves to `aria-label` and into the tooltip.
  const isIcon = variant === 'composer'
  return (
    <ContextMenu>
      <ContextMenuTrigger data-session-id={sessionId}>
        <Tooltip>
          <TooltipTrigger asChild>
            <Button
              variant="ghost"
              size="sm"
              iconOnly={isIcon}
              aria-label={isIcon ? label : undefined}
              aria-pressed={isOn}
              onClick={toggle}
            >
              <AudioLines aria-hidden />
              {!isIcon && label}
            </Button>
          </TooltipTrigger>
          <TooltipContent>
            {isIcon && <span>{label}</span>}
            <span className={styles.hint}>{t('chat.readAloud.continuousHint')}</span>
          </TooltipContent>
        </Tooltip>
      </ContextMenuTrigger>
      <ContextMenuContent>
        <ContextMenuCheckboxItem checked={isOn} onCheckedChange={toggle}>
          {label}
        </ContextMenuCheckboxItem>
      </ContextMenuContent>
    </ContextMenu>
  )
}
