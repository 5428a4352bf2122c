/*
 * Turns the facts of a launch into an ordered list of steps with a status each, and draws them as
 * list rows. `listLaunchSteps` compares the steps with one position in `stageOrder`, drops those
 * the launch doesn't have, and sees to it that one of the rest is active. The rows are keyed by
 * the step's `key`, so a row keeps its element while its label and status change.
 */
import { Check, Minus } from 'lucide-react'
import type { ReactElement } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import type { LaunchStageFacts } from './launch-stage-facts.ts'
import styles from './launch-stage.module.css'

export type LaunchStepStatus = 'done' | 'active' | 'upcoming' | 'skipped'

export interface LaunchStep {
  key: string
  label: string
  status: LaunchStepStatus
}

/** Where a launch is. The last two begin once its task is there. */
export type LaunchStage = 'preparing' | 'reading-link' | 'cloning' | 'creating' | 'starting' | 'opening'

interface LaunchStepFacts extends LaunchStageFacts {
  stage: LaunchStage
  agentName?: string | undefined
  refreshingBase?: boolean | undefined
  /** The agent starts once somebody has signed in. */
  awaitsSignIn?: boolean | undefined
}

/**
 * The order carries meaning: statuses come from comparing indexes in this list, so a stage in the
 * wrong place would mark steps as done too early or too late.
 */
const stageOrder: readonly LaunchStage[] = ['preparing', 'reading-link', 'cloning', 'creating', 'starting', 'opening']

/** The steps that this launch has, whether or not it has come to them. */
export function listLaunchSteps(t: Translator, facts: LaunchStepFacts): LaunchStep[] {
  const { link, linkUnread, repo, branch, worktree, worktreeMissed, refreshingBase, awaitsSignIn } = facts
  // A refresh of the base is shown in the place step, so it overrides the given stage. With
  // `stage` at 'starting', `reached` becomes 3 instead of 4, and the agent step is upcoming again.
  const stage = refreshingBase ? 'creating' : facts.stage
  const name = facts.agentName ?? t('taskLaunch.theAgent')
  const reached = stageOrder.indexOf(stage)
  // With `stage` at 'cloning', `reached` is 2: the link step at 1 is done, the clone step at 2 is
  // active, and place at 3 and agent at 4 are upcoming.
  const statusOf = (of: LaunchStage): LaunchStepStatus => {
    const at = stageOrder.indexOf(of)
    return at < reached ? 'done' : at === reached ? 'active' : 'upcoming'
  }
  // A step whose fact is absent leaves `false` here and is filtered out below. The place and agent
  // steps have no such condition, so the list is never empty. The terminal step is listed only
  // while it is under way.
  const steps: (LaunchStep | undefined | false)[] = [
    link !== undefined && { key: 'link', label: t('taskLaunch.step.link', { link }), status: statusOf('reading-link') },
    linkUnread !== undefined && {
      key: 'link-unread',
      label: t('taskLaunch.step.linkUnread', { link: linkUnread }),
      status: 'skipped',
    },
    repo !== undefined && { key: 'clone', label: t('taskLaunch.step.clone', { repo }), status: statusOf('cloning') },
    // While places are still being made, none is missed yet.
    worktreeMissed && reached > stageOrder.indexOf('creating')
      ? { key: 'place', label: t('taskLaunch.step.noWorktree'), status: 'skipped' }
      : {
          key: 'place',
          label: refreshingBase ? t('taskLaunch.step.refresh') : describePlace(t, worktree, branch),
          status: statusOf('creating'),
        },
    {
      key: 'agent',
      label: t(awaitsSignIn ? 'taskLaunch.step.signIn' : 'taskLaunch.step.agent', { name }),
      status: statusOf('starting'),
    },
    stage === 'opening' && { key: 'terminal', label: t('taskLaunch.step.terminal'), status: 'active' },
  ]
  const present = steps.filter((step): step is LaunchStep => Boolean(step))
  // Something is always being done.
  const next = present.some(({ status }) => status === 'active')
    ? undefined
    : present.find(({ status }) => status === 'upcoming')
  // No step stands for 'preparing', so there `reached` is 0 and nothing is active yet. With a
  // `repo` and no link, the clone step is the first upcoming one and is raised to active. The
  // comparison is by identity, which works because `next` was taken from `present` itself.
  return present.map((step) => (step === next ? { ...step, status: 'active' } : step))
}

/**
 * `branch` counts only together with a worktree. An empty name gets the same general label as an
 * absent one.
 */
const describePlace = (t: Translator, worktree: boolean, branch: string | undefined) =>
  !worktree
    ? t('taskLaunch.step.task')
    : branch
      ? t('taskLaunch.step.worktreeOn', { branch })
      : t('taskLaunch.step.worktree')

interface LaunchStepMarkProps {
  status: LaunchStepStatus
  /** Makes the mark of the active step pulse. */
  pulseClass?: string | undefined
}

/**
 * Active and upcoming steps have no icon; `data-status` and the pulse tell them apart. The mark is
 * hidden from assistive technology, where the row's `aria-current` points out the active step.
 */
export function LaunchStepMark({ status, pulseClass = styles.pulse }: LaunchStepMarkProps) {
  return (
    <span aria-hidden data-status={status} className={mergeClassNames(styles.mark, status === 'active' && pulseClass)}>
      {status === 'done' && <Check />}
      {status === 'skipped' && <Minus />}
    </span>
  )
}

/**
 * Has the shape of a `map` callback: `index` is there to leave the first row without the `ruled`
 * class.
 */
export const launchStepRow = ({ key, label, status }: LaunchStep, index: number): ReactElement => (
  <li
    key={key}
    aria-current={status === 'active' ? 'step' : undefined}
    data-status={status}
    className={mergeClassNames(styles.step, index > 0 && styles.ruled)}
  >
    <LaunchStepMark status={status} />
    <span>{label}</span>
  </li>
)
