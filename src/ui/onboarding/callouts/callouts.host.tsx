/*
 * Picks at most one onboarding hint for the main window and stores its dismissal. Signals, the
 * current view, stored states and present anchors go into chooseCallout, whose answer can name a
 * callout to show or an anchor to wait for. A wait that lasts too long marks the anchor as given
 * up, which feeds into the next choice.
 */
import { useRouterState } from '@tanstack/react-router'
import { useEffect, useEffectEvent, useState } from 'react'
import { parseJson, recordOf } from '#common/json/read.ts'
import { readNoticeStates, type NoticeState } from '#common/settings/notice-states.ts'
import { seenGuidesKey } from '#common/settings/welcome-state.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { windowKindOfHash } from '#ui/foundation/routes/window-kind.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useOnboardingSettings, useSetOnboardingSetting } from '#ui/shell/onboarding/onboarding-settings.ts'
import { presentAnchors } from '#ui/tasks/guidance/callout-anchors.ts'
import { chooseCallout } from '#ui/tasks/guidance/choose-callout.ts'
import { CalloutCard } from './callout-card.tsx'
import { callouts, isEligible } from './catalogue.ts'
import { useOnboardingSignals } from './use-onboarding-signals.ts'

const giveUpMs = 4_000

/** Points at one thing that the person may not know of, when there is a use for it. */
function Callouts() {
  const { ready, ...signals } = useOnboardingSignals()
  const view = useRouterState({ select: ({ location }) => windowKindOfHash(location.pathname) ?? null })
  const { data: stored } = useOnboardingSettings()
  const { mutate } = useSetOnboardingSetting()
  const [hasAnswered, setAnswered] = useState(false)
  const [anchorsGivenUp, setGivenUp] = useState<ReadonlySet<string>>(new Set())
  const record = recordOf(parseJson(stored?.get(seenGuidesKey) ?? '')) ?? {}
  const states = readNoticeStates(record)
  // A hint stored as shown can still appear again; any other stored status rules it out.
  const isSettled = ({ id }: { id: string }) => states[id] !== undefined && states[id].status !== 'shown'
  const choice = chooseCallout(callouts, (callout) => !isSettled(callout) && isEligible(callout, signals), {
    ready: ready && stored !== undefined,
    view,
    forced: null,
    anchorsPresent: usePageValue(presentAnchors),
    anchorsGivenUp,
    answeredThisVisit: hasAnswered,
    automaticCallouts: true,
    replayAll: false,
  })

  const awaited = choice && 'awaitingAnchor' in choice ? choice.awaitingAnchor : null
  const giveUp = useEffectEvent((anchorId: string) => {
    // The copy is a new set, so React renders again. Nothing removes an id, so an anchor stays
    // given up while the component is mounted.
    setGivenUp((before) => new Set(before).add(anchorId))
  })
  // The wait is 4 seconds for one anchor in one view: a change of either clears the timer and
  // starts afresh.
  useEffect(() => {
    if (awaited === null) return
    const timer = setTimeout(giveUp, giveUpMs, awaited)
    return () => clearTimeout(timer)
  }, [awaited, view])

  const shown = choice && 'callout' in choice ? callouts.find(({ id }) => id === choice.callout) : undefined
  if (!shown) return null
  return (
    <CalloutCard
      key={shown.id}
      callout={shown}
      onDismiss={() => {
        setAnswered(true)
        // The first dismissal without a stored state gives 1, and a stored count of 2 becomes 3.
        const count = (states[shown.id]?.count ?? 0) + 1
        const state: NoticeState = { status: 'dismissed', at: Date.now(), appVersion: '', revision: 1, count }
        // All hints share this one stored value, so the spread is needed to keep the states of the
        // others.
        mutate({ key: seenGuidesKey, value: JSON.stringify({ ...record, [shown.id]: state }) })
      }}
    />
  )
}

export default { windows: ['main'], gates: 'inside', Component: Callouts } satisfies HostSlot
