/*
 * Builds the rows of the explorer's filter menus from the present criteria, the host's
 * capabilities and any known counts. Each row carries its checked state and an `apply` that
 * returns the criteria to use next, without changing those it was given. Rows close over the
 * criteria they were built from, so they must be built again after a choice: applying two rows of
 * the same list one after the other would lose the first change. `capOptions` and `capNote` then
 * shorten a long menu and say what was cut.
 */
import type { IssueCapabilities, PullRequestCapabilities } from '#common/providers/read-answers.ts'
import type {
  IssueCriteria,
  PullRequestCriteria,
  PullRequestRelationshipName,
} from '#common/providers/read-requests.ts'
import { issueStateFilters, type IssueRelationship } from '#common/providers/search-criteria.ts'
import type { Translator } from '#contract/messages/translator.ts'
import {
  applyIssueFilterOption,
  fitIssueCriteria,
  issueCriteriaForPreset,
  issueOptionKey,
  issuePresetOf,
  offersOwnIssues,
  type IssueFilterOption,
} from './issue-criteria.ts'
import { fitPullRequestCriteria, ownPullRequestRelationships, pullRequestPresetOf } from './pull-request-criteria.ts'
import { daysBefore, defaultWindowDays, windowDayCounts, windowDaysOf } from './time-window.ts'

/** One row of a filter's menu. */
export interface ExplorerFilterOption<Criteria> {
  /** A note can't be chosen. */
  kind: 'radio' | 'checkbox' | 'note'
  key: string
  label: string
  description?: string
  checked: boolean
  /** How many items there would be with it. */
  count?: number | undefined
  /**
   * False for checkboxes and the custom row, so that several relationships or labels can be chosen
   * in one go.
   */
  closes: boolean
  /**
   * Takes the time of the choice, as a menu may have been open for a while and a window has to
   * count back from when it is picked.
   */
  apply: (now: number) => Criteria
  /** The menu goes on showing relationships that were chosen one by one. */
  holdsCustom: boolean
  focusesChildren?: boolean
  children?: readonly ExplorerFilterOption<Criteria>[]
  /** The list from which the options come may be cut. */
  capped?: boolean
}

/** How many items each option has, by `issueOptionKey`. */
export type OptionCounts = ReadonlyMap<string, number>

/**
 * Gives a new array in either case: `['bug']` with `bug` becomes `[]`, and with `ui` becomes
 * `['bug', 'ui']`.
 */
const toggled = <Name extends string>(names: readonly Name[] = [], name: Name): Name[] =>
  names.includes(name) ? names.filter((each) => each !== name) : [...names, name]

const plain = { closes: true, holdsCustom: false } as const

function relationshipCheckboxes<
  Name extends IssueRelationship | PullRequestRelationshipName,
  Criteria extends { relationships?: Name[] },
>(
  t: Translator,
  offered: readonly Name[],
  criteria: Criteria,
  countOf: (name: Name) => number | undefined,
): ExplorerFilterOption<Criteria>[] {
  return offered.map((name) => {
    // Worked out ahead of the choice because `holdsCustom` depends on it: unchecking the last
    // relationship leaves an empty list, and the row then no longer holds the menu in its custom
    // state.
    const relationships = toggled(criteria.relationships, name)
    return {
      kind: 'checkbox',
      key: `rel:${name}`,
      label: t(`launcher.explorer.relationship.${name as IssueRelationship | PullRequestRelationshipName}`),
      checked: criteria.relationships?.includes(name) === true,
      count: countOf(name),
      closes: false,
      apply: () => ({ ...criteria, relationships }),
      holdsCustom: relationships.length > 0,
    }
  })
}

function customOption<Criteria>(
  t: Translator,
  criteria: Criteria,
  checked: boolean,
  children: readonly ExplorerFilterOption<Criteria>[],
): ExplorerFilterOption<Criteria> {
  return {
    kind: 'radio',
    key: 'preset:custom',
    label: t('launcher.explorer.preset.custom'),
    description: t('launcher.explorer.preset.customHint'),
    checked,
    closes: false,
    // Choosing this row changes no criteria. It only leads to the checkboxes below it, which start
    // from the relationships in force.
    apply: () => criteria,
    holdsCustom: true,
    focusesChildren: true,
    children,
  }
}

/** `customChosen`: the person is choosing relationships one by one, whatever they add up to. */
export function issueRelationshipOptions(
  t: Translator,
  capabilities: IssueCapabilities,
  criteria: IssueCriteria,
  counts: OptionCounts,
  customChosen: boolean,
): ExplorerFilterOption<IssueCriteria>[] {
  // Ticking boxes one by one can add up to a preset. `customChosen` keeps the custom row checked
  // then, where the criteria alone would move the mark to `mine`.
  const preset = customChosen ? 'custom' : issuePresetOf(criteria, capabilities)
  const countOf = (relationship: (typeof capabilities.relationships)[number] | null) =>
    counts.get(issueOptionKey({ dimension: 'relationship', relationship }))
  const checkboxes = relationshipCheckboxes(t, capabilities.relationships, criteria, countOf)
  // Only the relationships come from the preset. The old ones are taken out first, so a preset
  // without any doesn't inherit them, while labels, state and window stay as they were.
  const withPreset = (name: 'mine' | 'all-visible') => (now: number) => {
    const { relationships } = issueCriteriaForPreset(name, { now, windowDays: defaultWindowDays })
    const { relationships: _before, ...others } = criteria
    return fitIssueCriteria({ ...others, ...(relationships && { relationships }) }, capabilities)
  }
  // Without an own preset to offer, criteria that still read as `mine` are shown under the custom
  // row, provided that there are checkboxes.
  const hasOwn = offersOwnIssues(capabilities)
  const presets: ExplorerFilterOption<IssueCriteria>[] = [
    ...(hasOwn
      ? [
          {
            ...plain,
            kind: 'radio' as const,
            key: 'preset:mine',
            label: t('launcher.explorer.preset.mine'),
            description: t('launcher.explorer.preset.mineHint'),
            checked: preset === 'mine',
            apply: withPreset('mine'),
          },
        ]
      : []),
    {
      ...plain,
      kind: 'radio',
      key: 'preset:all-visible',
      label: t('launcher.explorer.preset.all'),
      checked: preset === 'all',
      count: countOf(null),
      apply: withPreset('all-visible'),
    },
    ...(checkboxes.length > 0
      ? [customOption(t, criteria, preset === 'custom' || (preset === 'mine' && !hasOwn), checkboxes)]
      : []),
  ]
  // A single preset means that only the row for all issues is left, which is no choice.
  // `checkboxes` is empty in that case too, so the menu gets no rows.
  return presets.length < 2 ? checkboxes : presets
}

/**
 * Differs from the issue menu in that it has no counts and offers `mine` whatever the host can do.
 */
export function pullRequestRelationshipOptions(
  t: Translator,
  capabilities: PullRequestCapabilities,
  criteria: PullRequestCriteria,
  customChosen: boolean,
): ExplorerFilterOption<PullRequestCriteria>[] {
  const preset = customChosen ? 'custom' : pullRequestPresetOf(criteria, capabilities)
  const checkboxes = relationshipCheckboxes(t, capabilities.relationships, criteria, () => undefined)
  const { relationships: _before, ...everybodys } = criteria
  return [
    {
      ...plain,
      kind: 'radio',
      key: 'preset:mine',
      label: t('launcher.explorer.preset.mine'),
      description: t('launcher.explorer.preset.mineHintPr'),
      checked: preset === 'mine',
      // The shared list is copied before use, and fitting then drops the relationships that this
      // host doesn't offer.
      apply: () =>
        fitPullRequestCriteria({ ...everybodys, relationships: [...ownPullRequestRelationships] }, capabilities),
    },
    {
      ...plain,
      kind: 'radio',
      key: 'preset:all',
      label: t('launcher.explorer.preset.all'),
      checked: preset === 'all',
      // Leaving the relationships out altogether is what asks for everybody's pull requests.
      apply: () => everybodys,
    },
    ...(checkboxes.length > 0 ? [customOption(t, criteria, preset === 'custom', checkboxes)] : []),
  ]
}

/** How far back the last change may lie. */
export function windowOptions<Criteria extends { updatedAfter?: string }>(
  t: Translator,
  criteria: Criteria,
  now: number,
  counts?: OptionCounts,
): ExplorerFilterOption<Criteria>[] {
  // With `now` on 10 May 2026, a start of `2026-05-03` gives 7 and checks `days:7`. No start
  // checks `any`, and a start that fits none of the offered windows checks no row.
  const current = windowDaysOf(criteria.updatedAfter, now)
  const countOf = (days: number | null) => counts?.get(issueOptionKey({ dimension: 'window', days }))
  return [
    ...windowDayCounts.map((days) => ({
      ...plain,
      kind: 'radio' as const,
      key: `days:${days}`,
      label: t('launcher.explorer.window.days', { count: days }),
      checked: current === days,
      count: countOf(days),
      apply: (at: number) => ({ ...criteria, updatedAfter: daysBefore(at, days) }),
    })),
    {
      ...plain,
      kind: 'radio',
      key: 'any',
      label: t('launcher.explorer.window.any'),
      checked: current === undefined,
      count: countOf(null),
      apply() {
        // The key is removed and not set to undefined, so the result is the same as criteria that
        // never had a window. The cast is needed because TypeScript can't tell that the rest of a
        // generic type is still that type.
        const { updatedAfter: _before, ...unbounded } = criteria
        return unbounded as Criteria
      },
    },
  ]
}

export function issueStateOptions(
  t: Translator,
  criteria: IssueCriteria,
  counts: OptionCounts,
): ExplorerFilterOption<IssueCriteria>[] {
  return issueStateFilters.map((state) => {
    const option: IssueFilterOption = { dimension: 'state', state }
    return {
      ...plain,
      kind: 'radio',
      key: state,
      label: t(`launcher.explorer.state.${state}`),
      checked: (criteria.state ?? 'open') === state,
      count: counts.get(issueOptionKey(option)),
      // Goes through the same option object as the count's key, so the number shown belongs to the
      // criteria that the row leads to.
      apply: (now) => applyIssueFilterOption(criteria, option, now),
    }
  })
}

export function issueLabelOptions(
  criteria: IssueCriteria,
  available: readonly string[],
  counts: OptionCounts,
): ExplorerFilterOption<IssueCriteria>[] {
  // Rows come from `available` alone, so a chosen label that isn't in it has no row here and can't
  // be unchecked in this menu.
  return available.map((name) => ({
    kind: 'checkbox',
    key: name,
    label: name,
    checked: criteria.labels?.includes(name) === true,
    count: counts.get(issueOptionKey({ dimension: 'label', name })),
    closes: false,
    // Unchecking the last label leaves an empty list, which counts as no label filter.
    apply: () => ({ ...criteria, labels: toggled(criteria.labels, name) }),
    holdsCustom: false,
    capped: true,
  }))
}

/** `all` is all of the others at once. */
export function pullRequestStateOptions(
  t: Translator,
  capabilities: PullRequestCapabilities,
  criteria: PullRequestCriteria,
): ExplorerFilterOption<PullRequestCriteria>[] {
  // Missing or empty states mean `open`. With more than one state no row is checked, since each
  // row stands for exactly one.
  const [current = 'open', ...others] = criteria.states ?? []
  return capabilities.states.map((state) => ({
    ...plain,
    kind: 'radio',
    key: state,
    label: t(`launcher.explorer.state.${state}`),
    checked: others.length === 0 && current === state,
    apply: () => ({ ...criteria, states: [state] }),
  }))
}

export const draftModes = ['any', 'drafts', 'ready'] as const
export type DraftMode = (typeof draftModes)[number]

/**
 * `false` is a filter of its own, for those that are ready, so only `undefined` may mean that both
 * are wanted.
 */
export const draftModeOf = ({ draft }: PullRequestCriteria): DraftMode =>
  draft === undefined ? 'any' : draft ? 'drafts' : 'ready'

export function draftOptions(
  t: Translator,
  criteria: PullRequestCriteria,
): ExplorerFilterOption<PullRequestCriteria>[] {
  const { draft: _before, ...both } = criteria
  return draftModes.map((mode) => ({
    ...plain,
    kind: 'radio',
    key: mode,
    label: t(`launcher.explorer.draft.${mode}`),
    checked: draftModeOf(criteria) === mode,
    // `any` drops the key, while the other two modes set it to true or false.
    apply: () => (mode === 'any' ? both : { ...both, draft: mode === 'drafts' }),
  }))
}

/** Cuts a long list. What is checked stays, and a note tells how much there is. */
export function capOptions<Option extends { checked: boolean; capped?: boolean }>(
  options: readonly Option[],
  limit: number,
): { options: Option[]; cut?: { after: number; shown: number; total: number } } {
  // Only capped rows count against the limit. Fixed rows stay whatever their number.
  const total = options.filter(({ capped }) => capped).length
  if (total <= limit) return { options: [...options] }
  let seen = 0
  // The order of the tests matters: a fixed row ends the check before `seen` rises, and a capped
  // row is counted before its checked state is looked at. With five capped rows, a limit of 2 and
  // the fourth checked, the first, second and fourth stay, so `shown` is 3 and `total` 5.
  const kept = options.filter((option) => !option.capped || ++seen <= limit || option.checked)
  const shown = kept.filter(({ capped }) => capped).length
  // `after` is an index into the shortened list, not the given one, and points at the last capped
  // row, so the note can follow it even when fixed rows come later.
  return { options: kept, cut: { after: kept.findLastIndex(({ capped }) => capped), shown, total } }
}

/** The note that stands where a list was cut. */
export const capNote = (t: Translator, { shown, total }: { shown: number; total: number }): string =>
  t('launcher.explorer.capNote', { shown: shown.toLocaleString(t.locale), total: total.toLocaleString(t.locale) })
