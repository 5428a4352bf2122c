import { todoGuideId } from '#common/settings/welcome-state.ts'
import type { Callout } from '#ui/tasks/guidance/choose-callout.ts'

/** What decides which hints are of use to this person now. */
export interface OnboardingSignals {
  hasIntegrations: boolean
  taskCount: number
  /** A task begins, or its first answer is still to come: that has all the attention. */
  launchOpening: boolean
  firstTurnRunning: boolean
  guidedEndedRecently: boolean
}

export type CalloutId = typeof todoGuideId | 'tabs'

interface CatalogueEntry extends Callout {
  id: CalloutId
  isEligible: (signals: OnboardingSignals) => boolean
}

const manyTasks = 12

export const callouts: readonly CatalogueEntry[] = [
  {
    id: todoGuideId,
    anchorId: 'todo-tab',
    priority: 1,
    anchorPolicy: 'required',
    views: ['dashboard'],
    isEligible: ({ hasIntegrations, taskCount }) => hasIntegrations && taskCount > 0,
  },
  {
    id: 'tabs',
    anchorId: 'add-tab',
    priority: 2,
    anchorPolicy: 'required',
    views: ['dashboard'],
    isEligible: ({ taskCount }) => taskCount >= manyTasks,
  },
]

/** Whoever has just begun is left alone with it. */
export const isEligible = (callout: Callout, signals: OnboardingSignals): boolean =>
  !signals.launchOpening &&
  !signals.firstTurnRunning &&
  !signals.guidedEndedRecently &&
  callouts.some(({ id, isEligible: fits }) => id === callout.id && fits(signals))
