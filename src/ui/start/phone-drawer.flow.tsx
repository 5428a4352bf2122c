import { useParams, useSearch } from '@tanstack/react-router'
import { useSessions } from './sessions.ts'
import { Sidebar } from './start-layout.tsx'

/** Its links change the place, and that closes the drawer. */
export default function PhoneDrawer() {
  const { session } = useSearch({ strict: false })
  const { taskId } = useParams({ strict: false })
  const newest = useSessions().data?.find((each) => taskId !== undefined && each.taskId === taskId)
  return <Sidebar shownId={session ?? newest?.id ?? taskId} />
}
