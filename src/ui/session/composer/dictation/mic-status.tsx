/*
 * Draws the icon of the microphone button for each state, and the popover in which an engine is
 * chosen. Whether the popover is open and which state is shown are decided by the caller and
 * passed in; the only state kept here is the count of the moving dots.
 */
import { LoaderCircle, Mic } from 'lucide-react'
import { useEffect, useState, type ReactElement, type ReactNode } from 'react'
import { iconClass, type IconSize } from '#ui/components/primitives/icons/icon-class.ts'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import styles from './dictation.module.css'

export type MicState = 'idle' | 'loading' | 'recording' | 'transcribing'

export function MicStatusIcon({ state, size = 'sm' }: { state: MicState; size?: IconSize }) {
  switch (state) {
    case 'loading':
      return <LoaderCircle aria-hidden className={iconClass(size, spinning)} />
    case 'transcribing':
      return <TranscribingDots size={size} />
    case 'recording':
      return <span aria-hidden className={iconClass(size, styles.recording)} />
    // 'idle' ends up here. A new state without a case of its own would also show the plain
    // microphone.
    default:
      return <Mic aria-hidden className={iconClass(size)} />
  }
}

const maxDots = 3
const dotMs = 400

export function TranscribingDots({ size = 'sm' }: { size?: IconSize }) {
  const [count, setCount] = useState(1)
  useEffect(() => {
    // Runs 1, 2, 3 and back to 1, since 3 % 3 + 1 is 1. The count never reaches 0, so the icon is
    // never blank.
    const timer = setInterval(() => setCount((shown) => (shown % maxDots) + 1), dotMs)
    return () => clearInterval(timer)
  }, [])
  return (
    <span aria-hidden className={iconClass(size, styles.dots)}>
      {'·'.repeat(count)}
    </span>
  )
}

interface VoiceSetupPopoverProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  onOpenSettings: () => void
  trigger: ReactElement
  /** The engines to choose from. `openSettings` closes the popover and opens the voice settings. */
  children: (openSettings: () => void) => ReactNode
}

/** The popover that the microphone opens while no engine is installed. */
export const VoiceSetupPopover = ({
  open,
  onOpenChange,
  onOpenSettings,
  trigger,
  children,
}: VoiceSetupPopoverProps) => (
  <Popover open={open} onOpenChange={onOpenChange}>
    <PopoverTrigger asChild>{trigger}</PopoverTrigger>
    <PopoverContent>
      {children(() => {
        // The open flag belongs to the caller, so without this call the popover would stay open
        // when the settings are requested.
        onOpenChange(false)
        onOpenSettings()
      })}
    </PopoverContent>
  </Popover>
)
