import { useEffect, useState } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

interface ProfilesHost {
  profiles?: { state(): Promise<unknown>; onChanged?(listener: (state: unknown) => void): () => void }
}

const findProfiles = () => (getHostBridge() as ProfilesHost | undefined)?.profiles

/** The profiles of this computer; null until they are read, and in a browser. */
export function useHostProfilesState(): unknown {
  const [state, setState] = useState<unknown>(null)
  useEffect(() => {
    const profiles = findProfiles()
    if (!profiles) return
    const read = async () => {
      const first = await profiles.state()
      setState((changed: unknown) => changed ?? first)
    }
    logFailure('reading profiles', read())
    return profiles.onChanged?.(setState)
  }, [])
  return state
}

/** Whether this window's application has profiles, and whether that is known for good. */
export function useProfilesAvailable(): { available: boolean; decided: boolean } {
  const available = findProfiles() !== undefined
  return { available, decided: useHostProfilesState() !== null || !available }
}
