import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** How open items stand beside the list: in one row that scrolls, or in several that fill the view. */
export type PanelFormation = 'strip' | 'grid'

export const panelFormation = createStoredValue<PanelFormation>('panelFormation', (stored) =>
  stored === 'grid' ? stored : 'strip',
)
