import { useEffect } from 'react'
import { automationBadges } from '#ui/foundation/automation-badges.ts'
import { useAutomationRunBadges } from '../data/triggers.ts'

/** Counts for the top bar what automations want of the person. */
export function CountedRuns() {
  const { needsYou, unread } = useAutomationRunBadges()
  useEffect(() => automationBadges.set({ needsYou, unread }), [needsYou, unread])
  return null
}
