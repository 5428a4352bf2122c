import { useNavigate } from '@tanstack/react-router'
import { useEffect, useState } from 'react'
import { BootFallback } from '#ui/foundation/start/boot-fallback.tsx'
import { isGuided, useGuidedOnboarding } from '../guide/guided-onboarding.ts'
import { GetStartedPage } from './get-started-page.tsx'
import { useMachinesOffer } from './use-machines-offer.ts'

/** Only for who is in the middle of the guide. */
export default function GetStartedRoute() {
  const guide = useGuidedOnboarding()
  const navigate = useNavigate()
  const hasMachines = useMachinesOffer()
  // The page ends the guide before it leads away, and must not be led elsewhere by that.
  const [isLeaving, setLeaving] = useState(false)
  const isOpen = guide !== null && isGuided(guide)
  const isPending = guide?.verdict === 'pending' || guide?.verdict === 'enter' || guide?.verdict === 'enterExisting'
  const mustLeave = !isOpen && !isPending && !isLeaving
  useEffect(() => {
    if (mustLeave) void navigate({ to: '/dashboard', replace: true })
  }, [mustLeave, navigate])
  if (!guide || !(isOpen || isLeaving) || hasMachines === undefined) return <BootFallback />
  return <GetStartedPage guide={guide} hasMachines={hasMachines} onLeaving={() => setLeaving(true)} />
}
