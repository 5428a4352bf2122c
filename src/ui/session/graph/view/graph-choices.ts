/*
 * Holds the options of a graph view and, with `persist`, keeps them beyond it. `useGraphChoices`
 * starts from the view's defaults and lays the kept options over them. They come from the
 * surrounding `GraphSettingsContext` if there is one, or else from the stored value, and changes
 * go back to the same place. Each place has its own form, so a pair of functions converts in each
 * direction; the search query is kept in neither and starts out empty.
 */
import { use, useState } from 'react'
import { recordOf, textsOf } from '#common/json/read.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { GraphSettingsContext, type GraphSettings, type KeptGraphOptions } from '../graph-settings.ts'
import type { AgentGraphFilters } from '../model/filters.ts'
import { graphDepths } from '../model/fold-rule.ts'
import type { GraphOrientation } from '../model/layout.ts'
import type { CameraSwitches } from './option-sections.ts'

export interface GraphChoices extends CameraSwitches {
  filters: AgentGraphFilters
  orientation: GraphOrientation
  depth: number
}

export interface GraphDefaults {
  liveOnly: boolean
  orientation: GraphOrientation
  depth: number
}

/**
 * Arrays stand in for the sets of `AgentGraphFilters`, as JSON has no sets.
 */
interface StoredFilters {
  liveOnly: boolean
  endedOnly: boolean
  groupTools: boolean
  adapterIds: string[]
  repoIds: string[]
}

type StoredChoices = Partial<Omit<GraphChoices, 'filters'>> & { filters?: StoredFilters }

const switches = ['autoZoom', 'followTree', 'zoomOnResize'] as const

/** The choices that the person has made. Options that they haven't touched keep the defaults of each view. */
const storedChoices = createStoredValue<StoredChoices>('agentGraph', (stored) => {
  // Each field is checked by itself, so a bad one is dropped and the view's default shows through
  // while the others survive.
  const { depth, orientation, filters, ...rest } = recordOf(stored) ?? {}
  const kept = recordOf(filters)
  const flags = switches.filter((name) => typeof rest[name] === 'boolean').map((name) => [name, rest[name]])
  // A depth outside of the range is dropped, not moved to the nearest limit. One inside it is
  // rounded later.
  const isDepth = typeof depth === 'number' && depth >= graphDepths.min && depth <= graphDepths.max
  return {
    ...Object.fromEntries(flags),
    ...(isDepth && { depth: Math.round(depth) }),
    ...((orientation === 'horizontal' || orientation === 'vertical') && { orientation }),
    ...(kept && {
      filters: {
        liveOnly: kept.liveOnly === true,
        endedOnly: kept.endedOnly === true,
        groupTools: kept.groupTools !== false,
        adapterIds: textsOf(kept.adapterIds),
        repoIds: textsOf(kept.repoIds),
      },
    }),
  }
})

/**
 * Without stored filters the key is left out entirely, since an undefined `filters` would
 * overwrite the defaults when spread.
 */
function restoreChoices({ filters, ...choices }: StoredChoices): Partial<GraphChoices> {
  if (!filters) return choices
  const { adapterIds, repoIds, ...flags } = filters
  return {
    ...choices,
    filters: { ...flags, adapterIds: new Set(adapterIds), repoIds: new Set(repoIds), query: '' },
  }
}

function toStored({ filters, ...choices }: Partial<GraphChoices>): StoredChoices {
  if (!filters) return choices
  const { adapterIds, repoIds, liveOnly, endedOnly, groupTools } = filters
  const stored = { liveOnly, endedOnly, groupTools, adapterIds: [...adapterIds], repoIds: [...repoIds] }
  return { ...choices, filters: stored }
}

/**
 * These settings hold no choice of adapters or repos, so both sets start empty.
 */
function choicesOfPlace({ values }: GraphSettings): Partial<GraphChoices> {
  const { liveOnly, endedOnly, groupTools = true, ...choices } = values
  const filters = { liveOnly, endedOnly, groupTools, adapterIds: new Set<string>(), repoIds: new Set<string>() }
  return { ...choices, filters: { ...filters, query: '' } }
}

/**
 * Folds two flags into one word, with `liveOnly` winning if both are set.
 */
function toKept({ filters, ...choices }: Partial<GraphChoices>): KeptGraphOptions {
  if (!filters) return choices
  const { liveOnly, endedOnly, groupTools } = filters
  return { ...choices, groupTools, sessions: liveOnly ? 'active' : endedOnly ? 'ended' : 'all' }
}

/** The options of a graph. With `persist` they are stored for the next visit. */
export function useGraphChoices({ liveOnly, orientation, depth }: GraphDefaults, persist: boolean) {
  const place = use(GraphSettingsContext)
  const [choices, setChoices] = useState<GraphChoices>(() => ({
    autoZoom: true,
    followTree: true,
    zoomOnResize: true,
    filters: {
      liveOnly,
      endedOnly: false,
      adapterIds: new Set(),
      repoIds: new Set(),
      query: '',
      groupTools: true,
    },
    orientation,
    depth,
    ...(persist && !place && restoreChoices(storedChoices.read())),
    ...(persist && place && choicesOfPlace(place)),
  }))
  // State gets the merged choices, but only the changed ones are kept, so untouched options go on
  // following the defaults. `filters` is replaced as a whole, so a caller must pass all of its
  // fields.
  const change = (changes: Partial<GraphChoices>) => {
    setChoices({ ...choices, ...changes })
    if (persist && place) place.onChange(toKept(changes))
    else if (persist) storedChoices.update((before) => ({ ...before, ...toStored(changes) }))
  }
  return { choices, change }
}
