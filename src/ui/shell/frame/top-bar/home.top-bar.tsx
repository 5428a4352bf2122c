/*
 * The link to the dashboard, with mark and name. Below 560 pixels the name is only hidden from
 * sight, so the link still has one for assistive technology.
 */
import { Link } from '@tanstack/react-router'
import { AppIcon } from '#ui/components/primitives/icons/app-icon.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { TopBarShed } from './shed.tsx'
import styles from './top-bar.module.css'

const HomeLink = () => (
  <Link to="/dashboard" className={styles.home}>
    <AppIcon className={styles.mark} />
    <TopBarShed at={4} extra={2}>
      Orvane
    </TopBarShed>
  </Link>
)

export default { side: 'start', order: 20, Component: HomeLink } satisfies TopBarSlot
