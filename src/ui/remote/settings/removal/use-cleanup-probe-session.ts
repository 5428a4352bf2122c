import { useState } from 'react'

/** Each new session asks the host anew: with each opening of the dialog, and with each password to be checked. */
export function useCleanupProbeSession(isOpen: boolean) {
  const [probeSession, setProbeSession] = useState(isOpen ? 1 : 0)
  const [wasOpen, setWasOpen] = useState(isOpen)
  const [checkedPassword, setCheckedPassword] = useState<string | null>(null)
  if (wasOpen !== isOpen) {
    setWasOpen(isOpen)
    if (isOpen) setProbeSession(probeSession + 1)
  }
  return {
    probeSession,
    checkedPassword,
    checkConnection: (password: string) => {
      setProbeSession((session) => session + 1)
      setCheckedPassword(password || null)
    },
    resetCheckedPassword: () => setCheckedPassword(null),
  }
}
