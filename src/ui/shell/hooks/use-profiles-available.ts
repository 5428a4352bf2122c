import { useEffect, useState } from 'react'
import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

const findProfiles = () => getHostBridge()?.profiles

/** The profiles of this computer; null until they are read, and in a browser. */
export function useHostProfilesState(): ProfilesSnapshot | null {
  const [state, setState] = useState<ProfilesSnapshot | null>(null)
  useEffect(() => {
    const profiles = findProfiles()
    if (!profiles) return
    const read = async () => {
      const first = await profiles.state()
      setState((changed) => changed ?? first)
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
