/*
 * Draws a chip with the icon of a connection's type and the name beside it, both given by the
 * caller.
 */
import type { ConnectionType } from '#common/remote/connection-kinds.ts'
import { ConnectionTypeIcon } from '../chip/host-chip.tsx'
import styles from './recovery.module.css'

export const RecoveryHostChip = ({ name, type }: { name: string; type: ConnectionType }) => (
  <span className={styles.chip}>
    <ConnectionTypeIcon type={type} size="sm" />
    <span className={styles.name}>{name}</span>
  </span>
)
