export interface Callout {
  id: string
  anchorId: string
  /** The lowest comes first. */
  priority: number
  /** `required`: without its anchor, the next callout has its turn. */
  anchorPolicy: 'required' | 'awaited'
  views: readonly string[]
}

interface CalloutInput {
  ready: boolean
  view: string | null
  /** The person has asked for it. */
  forced: string | null
  anchorsPresent: ReadonlySet<string>
  anchorsGivenUp: ReadonlySet<string>
  answeredThisVisit: boolean
  automaticCallouts: boolean
  replayAll: boolean
}

export type CalloutChoice = { callout: string } | { awaitingAnchor: string } | null

/** At most one callout shows at a time, and after an answer none comes by itself. */
export function chooseCallout(
  callouts: readonly Callout[],
  isEligible: (callout: Callout) => boolean,
  input: CalloutInput,
): CalloutChoice {
  const { anchorsGivenUp, anchorsPresent, forced, ready, view } = input
  if (!ready || view === null) return null
  const ofView = callouts.filter(({ views }) => views.includes(view))
  const show = ({ anchorId, id }: Callout): CalloutChoice =>
    anchorsPresent.has(anchorId) ? { callout: id } : { awaitingAnchor: anchorId }
  if (forced !== null) {
    const asked = ofView.find(({ id }) => id === forced)
    return asked ? show(asked) : null
  }
  if (input.answeredThisVisit || !(input.automaticCallouts || input.replayAll)) return null
  const next = ofView
    .filter(isEligible)
    .toSorted((one, other) => one.priority - other.priority)
    .find(
      ({ anchorId, anchorPolicy }) =>
        anchorsPresent.has(anchorId) || anchorPolicy !== 'required' || !anchorsGivenUp.has(anchorId),
    )
  return next ? show(next) : null
}
