/*
 * Describes the graph's options as plain data, so that a menu and a phone's sheet can draw the
 * same switches in their own way. Each check carries its present state and a callback; nothing is
 * stored here, and a choice shows up only when the owner passes in changed options. Camera
 * switches report just the changed field, while filter switches report a whole new filter object.
 */
import type { Translator } from '#contract/messages/translator.ts'
import type { AgentGraphFilters } from '../model/filters.ts'
import type { GraphOrientation } from '../model/layout.ts'

export interface GraphCheck {
  key: string
  label: string
  hint?: string
  checked: boolean
  onChange: (checked: boolean) => void
  disabled?: boolean
}

/**
 * A group of checks. `key` must be unique within one list of sections, because the views use it as
 * their React key.
 */
export interface GraphOptionSection {
  key: string
  heading?: string
  checks: GraphCheck[]
}

export interface CameraSwitches {
  autoZoom: boolean
  followTree: boolean
  zoomOnResize: boolean
}

export interface AgentGraphOptionsRecord extends CameraSwitches {
  filters: AgentGraphFilters
  onFiltersChange: (filters: AgentGraphFilters) => void
  showRosterFilters?: boolean
  showLiveOnly?: boolean
  adapters: readonly { id: string; name: string }[]
  repos: readonly { id: string; name: string }[]
  orientation: GraphOrientation
  onOrientationChange: (orientation: GraphOrientation) => void
  onCameraChange: (changes: Partial<CameraSwitches>) => void
}

/** The switches for the camera. `lead` turns the automatic zoom on; the others count only while that is on. */
export function agentGraphCameraOptions(
  t: Translator,
  { autoZoom, followTree, zoomOnResize }: CameraSwitches,
  onChange: (changes: Partial<CameraSwitches>) => void,
): { lead: GraphCheck; whileZoomed: GraphCheck[] } {
  // `key` names both the field to change and the message texts, so a new switch needs a label and
  // a hint under its own name.
  const check = (key: keyof CameraSwitches, checked: boolean): GraphCheck => ({
    key,
    label: t(`agentGraph.option.${key}`),
    hint: t(`agentGraph.option.${key}Hint`),
    checked,
    // Reports one field, such as `{ followTree: true }`; the receiver has to merge it into the
    // other switches.
    onChange: (next) => onChange({ [key]: next }),
    ...(key !== 'autoZoom' && { disabled: !autoZoom }),
  })
  return {
    lead: check('autoZoom', autoZoom),
    whileZoomed: [check('followTree', followTree), check('zoomOnResize', zoomOnResize)],
  }
}

export function buildGraphOptionSections(t: Translator, options: AgentGraphOptionsRecord): GraphOptionSection[] {
  const { filters, onFiltersChange, showRosterFilters = true, showLiveOnly = true, adapters, repos } = options
  // Starts from the filters given at build time, so a check's callback should come from the latest
  // sections.
  const change = (changes: Partial<AgentGraphFilters>) => onFiltersChange({ ...filters, ...changes })
  const roster = (
    key: 'agents' | 'repos',
    field: 'adapterIds' | 'repoIds',
    entries: readonly { id: string; name: string }[],
  ): GraphOptionSection[] => {
    // With fewer than two entries there is nothing to choose between, so the section is left out.
    if (!showRosterFilters || entries.length < 2) return []
    const chosen = filters[field]
    const checks = entries.map(({ id, name }) => ({
      key: id,
      label: name,
      checked: chosen.has(id),
      // Makes a new set rather than changing `chosen`, since code that memoises on the filters
      // would miss a change in place. Unchecking `a` in {a, b} reports {b}.
      onChange: (checked: boolean) =>
        change({ [field]: checked ? new Set([...chosen, id]) : new Set([...chosen].filter((other) => other !== id)) }),
    }))
    return [{ key, heading: t(`agentGraph.filter.${key}`), checks }]
  }
  const { lead, whileZoomed } = agentGraphCameraOptions(t, options, options.onCameraChange)
  const groupTools = {
    key: 'groupTools',
    label: t('agentGraph.option.groupTools'),
    checked: filters.groupTools,
    onChange: (checked: boolean) => change({ groupTools: checked }),
  }
  const liveOnly = {
    key: 'liveOnly',
    label: t('agentGraph.filter.liveOnly'),
    checked: filters.liveOnly,
    // Clears `endedOnly` on either change, so the two opposite filters can't both be on after this
    // switch is used.
    onChange: (checked: boolean) => change({ liveOnly: checked, endedOnly: false }),
  }
  return [
    { key: 'camera', checks: [lead] },
    { key: 'whileZoomed', heading: t('agentGraph.option.whileZoomed'), checks: whileZoomed },
    { key: 'grouping', checks: [groupTools] },
    ...(showLiveOnly ? [{ key: 'liveOnly', checks: [liveOnly] }] : []),
    ...roster('agents', 'adapterIds', adapters),
    ...roster('repos', 'repoIds', repos),
  ]
}
