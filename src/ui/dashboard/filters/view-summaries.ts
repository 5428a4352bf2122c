import type { Translator } from '#contract/messages/translator.ts'

export interface ViewOption<Value extends string = string> {
  value: Value
  label: string
}

export type LayoutSummary =
  | { depth: number }
  | { depth?: undefined; group?: string | undefined; sort?: string | undefined }

/** How a list is laid out, in a few words. */
export function layoutSummaryText(t: Translator, layout: string, summary: LayoutSummary): string {
  if (summary.depth !== undefined) return t('dashboard.layout.summaryDepth', { layout, depth: `${summary.depth}` })
  const { group, sort } = summary
  if (group && sort) return t('dashboard.layout.summaryGroupedSorted', { layout, group, sort })
  if (group) return t('dashboard.layout.summaryGrouped', { layout, group })
  return sort ? t('dashboard.layout.summarySorted', { layout, sort }) : t('dashboard.layout.summary', { layout })
}

export interface GroupingState {
  /** The person's own groups stand around it. */
  on: boolean
  /** Within them. */
  axis: string
}

export interface GroupingSummary {
  parts: string[]
  /** For a screen reader. */
  spoken: string
}

/** What a list is grouped by. Nothing for a grouping that it doesn't offer. */
export function groupBySummary(
  options: readonly ViewOption[],
  groupBy: string,
  state: GroupingState | undefined,
  t: Translator,
): GroupingSummary | undefined {
  const labelOf = (value: string) => options.find((option) => option.value === value)?.label
  const axis = labelOf(state?.axis ?? groupBy)
  if (!state?.on) return axis === undefined ? undefined : { parts: [axis], spoken: axis }
  const groups = labelOf('groups') ?? t('dashboard.groupBy.groups')
  return axis === undefined || state.axis === 'none'
    ? { parts: [groups], spoken: groups }
    : { parts: [groups, axis], spoken: t('dashboard.groupBy.withinGroups', { axis }) }
}
