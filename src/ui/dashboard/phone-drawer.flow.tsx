import { useParams, useSearch } from '@tanstack/react-router'
import { HomeLists } from './home/home-lists.tsx'
import styles from './home/home.module.css'

/** Its links change the place, and that closes the drawer. */
export default function PhoneDrawer() {
  const { session } = useSearch({ strict: false })
  const { taskId } = useParams({ strict: false })
  return (
    <div className={styles.drawer}>
      <HomeLists shownId={taskId ?? session} />
    </div>
  )
}
