/*
 * Draws the parts of a chip that names a machine: an icon for the type of connection, a dot for
 * connected, and the whole chip with its name. The colours start from `remoteChipTone`, whose
 * result two helpers turn into a class and a CSS variable. The icon and the helpers are exported,
 * so other chips can share the look.
 */
import { Laptop, MonitorDot, Server } from 'lucide-react'
import type { CSSProperties } from 'react'
import type { AccentColor } from '#common/remote/connection-config.ts'
import type { ConnectionType } from '#common/remote/connection-kinds.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconSize } from '#ui/components/primitives/icons/icon-class.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { remoteChipTone, type ChipTone } from './chip-tone.ts'
import styles from './chip.module.css'

/** `local`: the window's own back end. */
export type ShownConnectionType = ConnectionType | 'local'

export function ConnectionTypeIcon({ type, size }: { type: ShownConnectionType; size?: IconSize }) {
  // Any type that isn't named here gets the server icon, a newly added one too.
  const Icon = type === 'local' ? Laptop : type === 'loopback' || type === 'local-daemon' ? MonitorDot : Server
  return <Icon aria-hidden className={iconClass(size)} />
}

interface RemoteChipIconProps {
  type: ShownConnectionType
  connected: boolean
  /** The chip stands on the brand's fill. */
  onFill?: boolean
}

export const RemoteChipIcon = ({ type, connected, onFill = false }: RemoteChipIconProps) => (
  <span className={styles.icon}>
    <ConnectionTypeIcon type={type} size="sm" />
    {connected && <span data-slot="connected-dot" className={mergeClassNames(styles.dot, onFill && styles.onFill)} />}
  </span>
)

/**
 * The names of the tones have to match the classes in the stylesheet.
 */
export const toneClass = ({ tone }: ChipTone) => styles[tone]
/**
 * An accent `x` becomes `--chip-accent: var(--group-x)`. Without an accent no style is set. The
 * cast is needed because `CSSProperties` doesn't know custom properties.
 */
export const toneStyle = ({ accent }: ChipTone) =>
  accent && ({ '--chip-accent': `var(--group-${accent})` } as CSSProperties)

interface RemoteHostChipProps {
  name: string
  type: ShownConnectionType
  accent?: AccentColor | undefined
  className?: string
}

/** Names the machine that something is on. */
export function RemoteHostChip({ name, type, accent, className }: RemoteHostChipProps) {
  // These arguments fix the tone: 'connected' rules out 'muted', 'idle' rules out 'danger' and
  // 'warning', and false rules out 'filled'. What remains is 'accent', with the given colour if
  // there is one.
  const tone = remoteChipTone('connected', { state: 'idle' }, false, accent)
  return (
    <span
      data-slot="remote-host-chip"
      style={toneStyle(tone)}
      className={mergeClassNames(styles.chip, toneClass(tone), className)}
    >
      <RemoteChipIcon type={type} connected />
      <TruncationTooltip content={name}>
        <span className={styles.name}>{name}</span>
      </TruncationTooltip>
    </span>
  )
}
