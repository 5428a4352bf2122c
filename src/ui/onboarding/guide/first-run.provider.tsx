import { useNavigate, useRouterState } from '@tanstack/react-router'
import { useEffect, useEffectEvent, type ReactNode } from 'react'
import { useFrameKind } from '#ui/foundation/routes/use-frame-kind.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { BootFallback } from '#ui/foundation/start/boot-fallback.tsx'
import { GuidedOnboardingProvider, isGuided, useGuidedOnboardingState } from './guided-onboarding.ts'

/** Leads a newcomer to the guide before they have seen anything else. Other windows serve one purpose, and keep to it. */
function FirstRunGate({ children }: { children: ReactNode }) {
  const hasGuide = usePages().has('get-started')
  return useFrameKind() === 'main' && hasGuide ? <GuidedWindow>{children}</GuidedWindow> : children
}

function GuidedWindow({ children }: { children: ReactNode }) {
  const guide = useGuidedOnboardingState()
  const navigate = useNavigate()
  const { verdict, record } = guide
  const isEntering = verdict === 'enter' || verdict === 'enterExisting'
  // Whoever follows a link to a task or a session, or looks at the settings, is left there.
  const isAtHome = useRouterState({
    select: ({ location: { pathname, search } }) => /^\/(?:dashboard)?$/.test(pathname) && !('session' in search),
  })
  const leadsAway = isAtHome && (isEntering || isGuided(guide))

  const begin = useEffectEvent(() => guide.save({}))
  useEffect(() => {
    if (isEntering) begin()
  }, [isEntering])
  const step = record?.step
  useEffect(() => {
    if (leadsAway) void navigate({ to: '/get-started', search: step ? { step } : {}, replace: true })
  }, [leadsAway, step, navigate])

  const isHeld = isAtHome && (verdict === 'pending' || leadsAway)
  return <GuidedOnboardingProvider value={guide}>{isHeld ? <BootFallback /> : children}</GuidedOnboardingProvider>
}

export default { order: 0, Component: FirstRunGate } satisfies ProviderSlot
