import { useQuery } from '@tanstack/react-query'
import { Link, Outlet } from '@tanstack/react-router'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import styles from './start.module.css'

export const useSessions = () => {
  const { agent } = useBackendClient()
  return useQuery({ queryKey: queryKeys.agentSessions(), queryFn: () => agent.listSessions() })
}

export function StartLayout() {
  const { data: sessions = [] } = useSessions()
  return (
    <div className={styles.layout}>
      <nav className={styles.sidebar}>
        <Link to="/">New session</Link>
        {sessions.map((session) => (
          <Link key={session.id} to="/session/$sessionId" params={{ sessionId: session.id }}>
            {session.label} {session.state}
          </Link>
        ))}
      </nav>
      <main className={styles.main}>
        <Outlet />
      </main>
    </div>
  )
}
