/*
 * Draws the middle of the top bar as one button whose content and click depend on what is going
 * on. Dictation or reading aloud replaces it entirely. Otherwise the shared `waiting` value and
 * the list of windows become a status, which is drawn as chips or, when there is nothing to count,
 * as a search placeholder. A click opens the palette if a flow for it is registered, and otherwise
 * jumps to the next thing that waits.
 */
import { ArrowRight, Search, Square } from 'lucide-react'
import { listOtherWaitingWindows, type WindowEntry } from '#common/attention/other-windows.ts'
import { IconButton, ToolbarIconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { useEffectiveCombo, useHotkeyManager } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFlows } from '../frame/flows.ts'
import { useAriaKeyShortcuts } from '../frame/top-bar/command-button.tsx'
import { useIsShed } from '../frame/top-bar/shed.tsx'
import {
  CommandCenterChips,
  CommandCenterTakeoverIcon,
  CommandCenterTip,
  DevInstanceSection,
} from './command-center-parts.tsx'
import { commandCenterStatus, commandCenterTipRows } from './command-center-status.ts'
import styles from './command-center.module.css'
import { useInboxJump } from './inbox-jump.ts'
import { commandCenterTakeover, type CommandCenterTakeover, type VoiceActivity } from './voice-activity.ts'
import { waiting } from './waiting.ts'

interface CommandCenterProps {
  voice: VoiceActivity
  windows: { entries: readonly WindowEntry[]; selfId: string | null }
}

/**
 * Says what waits for the person, and opens the go-to palette. Until there is a palette, it leads to what waits, and is
 * gone while nothing does.
 */
export function CommandCenter({ voice, windows }: CommandCenterProps) {
  const t = useTranslation()
  // These hooks come in as props, so the caller has to pass the same ones on every render. They
  // and the other hooks run before the first return, which keeps their order fixed when a takeover
  // starts or ends.
  const takeover = commandCenterTakeover(voice.useDictation(), voice.useReadAloud(), t)
  const summary = usePageValue(waiting)
  const machines = listOtherWaitingWindows(windows.entries, windows.selfId)
  const status = commandCenterStatus(summary, machines, t)
  const hasPalette = useFlows()['go-to-palette'] !== undefined
  const hotkeys = useHotkeyManager()
  const jump = useInboxJump()
  const goToNext = () => jump('needs-you')
  const showsWords = !useIsShed(2)
  const nextKeys = useAriaKeyShortcuts('go-to-next-needs-you-task')
  const paletteKeys = useAriaKeyShortcuts('go-to-task')

  // A takeover hides even what waits, until it is over.
  if (takeover) return <Takeover takeover={takeover} />
  const showsChips = status.state === 'waiting' || status.state === 'working'
  // Without a palette, 'loading' and 'quiet' leave the button nothing to lead to.
  if (!hasPalette && !showsChips) return null
  // True only for a known count of zero. While the summary is loading it is false, so the jump
  // stays enabled. What waits on other machines isn't in this count: with 0 here and 2 on another
  // one, a bar without a palette shows the chip on a disabled button.
  const goToNextIdle = summary?.count === 0
  const name = t(hasPalette ? 'titleBar.commandCenter.placeholder' : 'inboxJump.next')
  const { devInstance } = getHostBridge() ?? {}
  // A development instance shows its branch or label in the field. This changes only the visible
  // text, as the button's accessible name and the tooltip's title keep using `name`.
  const placeholder = devInstance ? (devInstance.branch ?? devInstance.label) : name
  const content = showsChips ? (
    <CommandCenterChips status={status} showsWords={showsWords} />
  ) : (
    <>
      <Search aria-hidden size={14} />
      <span className={styles.placeholder}>{placeholder}</span>
    </>
  )

  // The keys lie over the end of the field, so they are drawn only beside the placeholder and not
  // over chips. 'quiet' gets this far only with a palette, so the keys of 'go-to-task' are the
  // right ones to show.
  const showsKeys = status.state === 'quiet' && showsWords
  return (
    <div data-slot="command-center" className={styles.center}>
      <Tooltip>
        <TooltipTrigger asChild>
          <button
            type="button"
            data-hit-area
            data-keys={showsKeys || undefined}
            data-state-shown={status.state}
            aria-label={status.sentence ? `${name}. ${status.sentence}` : name}
            aria-keyshortcuts={hasPalette ? paletteKeys : nextKeys}
            aria-haspopup={hasPalette ? 'dialog' : undefined}
            aria-disabled={(!hasPalette && goToNextIdle) || undefined}
            className={mergeClassNames(styles.field, hasPalette && styles.wide)}
            onClick={() => {
              // `aria-disabled` leaves the button focusable and clickable, unlike `disabled`, so
              // the click has to check again that there is somewhere to go.
              if (hasPalette) hotkeys?.executeById('go-to-task')
              else if (!goToNextIdle) goToNext()
            }}
          >
            {content}
          </button>
        </TooltipTrigger>
        <TooltipContent>
          <CommandCenterTip
            name={name}
            commands={hasPalette ? ['go-to-task', 'go-to-task-alt'] : ['go-to-next-needs-you-task']}
            rows={commandCenterTipRows(summary, machines, t)}
            devSection={devInstance && <DevInstanceSection {...devInstance} />}
          />
        </TooltipContent>
      </Tooltip>
      {showsKeys && <PaletteKeys />}
      {hasPalette && (
        <ToolbarIconButton
          icon={ArrowRight}
          label={t('inboxJump.next')}
          shortcut="go-to-next-needs-you-task"
          aria-disabled={goToNextIdle || undefined}
          onClick={goToNext}
        />
      )}
    </div>
  )
}

/** Drawn over the end of the field, whose name they are no part of. */
function PaletteKeys() {
  // Looks the keys up by itself and draws nothing if the command has none. They are hidden from
  // assistive technology, which gets them from `aria-keyshortcuts` on the button.
  const t = useTranslation()
  const combo = useEffectiveCombo('go-to-task')
  return (
    combo && (
      <span aria-hidden className={styles.keys}>
        <Keycaps parts={comboKeycaps(combo, { isMac: isMacPlatform(), t })} size="xs" />
      </span>
    )
  )
}

/**
 * The field is a status and not a button here, so a change of its text can be announced and a
 * click on it does nothing. Only a takeover that brings a `stop` gets a button, and `label` is
 * used for that button alone: while transcribing there is just the icon and the text.
 */
function Takeover({ takeover: { kind, label, status, stop } }: { takeover: CommandCenterTakeover }) {
  return (
    <div data-slot="command-center" className={styles.center}>
      <span role="status" className={mergeClassNames(styles.field, styles.wide)}>
        <CommandCenterTakeoverIcon kind={kind} />
        <span className={styles.placeholder}>{status}</span>
      </span>
      {stop && (
        <IconButton label={label} onClick={stop}>
          <Square aria-hidden />
        </IconButton>
      )}
    </div>
  )
}
