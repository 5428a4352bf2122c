import { useEffect, useState } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

interface ProfilesHost {
  profiles?: { state(): Promise<unknown> }
}

/** Whether this window's application has profiles, and whether that is known for good. */
export function useProfilesAvailable(): { available: boolean; decided: boolean } {
  const [profiles] = useState(() => (getHostBridge() as ProfilesHost | undefined)?.profiles)
  const [isRead, setRead] = useState(false)
  useEffect(() => {
    if (!profiles) return
    let isCurrent = true
    const read = async () => {
      await profiles.state()
      if (isCurrent) setRead(true)
    }
    logFailure('reading profiles', read())
    return () => void (isCurrent = false)
  }, [profiles])
  return { available: profiles !== undefined, decided: !profiles || isRead }
}
