/* What all file viewers share of their tree: the next one opens as the last one was left. */
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { readStoredLayout, storeLayout } from './stored-layout.ts'

const widthKey = 'file-tree.width'
const visibleKey = 'file-tree.visible'
const widthPct = { least: 10, usual: 25, most: 60 }

const clampWidth = (pct: number) => Math.min(widthPct.most, Math.max(widthPct.least, pct))
const widthListeners = new ListenerSet<void>()
let currentWidthPct: number | undefined

/** In percent of the viewer's body. */
export const treeWidthStore = {
  get: (): number => (currentWidthPct ??= clampWidth(Number(readStoredLayout(widthKey)) || widthPct.usual)),
  set(this: void, pct: number): void {
    currentWidthPct = clampWidth(pct)
    storeLayout(widthKey, currentWidthPct)
    widthListeners.call()
  },
  subscribe: widthListeners.add,
}

export const treeVisibility = {
  get: (): boolean => readStoredLayout(visibleKey) !== 'false',
  set: (isWanted: boolean): void => storeLayout(visibleKey, isWanted),
}
