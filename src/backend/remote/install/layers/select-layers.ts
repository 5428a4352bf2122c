import type { ServerLayer } from './manifest.ts'

export interface LayerSelection {
  toShip: readonly ServerLayer[]
  /** Whether all layers are shipped, for the reason that is given. */
  fallbackToFull: boolean
  reason?: string
}

/** When at least this share of the build has to be shipped, all of it is. */
const nearlyAll = 0.75

/** Selects the layers that a host lacks. `stamps` holds the keys of its installed layers by their ids. */
export function selectLayersToShip(
  layers: readonly ServerLayer[],
  stamps: Readonly<Record<string, string>>,
): LayerSelection {
  const shipAll = (reason: string) => ({ toShip: layers, fallbackToFull: true, reason })
  if (Object.keys(stamps).length === 0) return shipAll('no layer stamps on remote')
  if (layers.some(({ key }) => !key)) return shipAll('a manifest layer has no key')
  const changed = layers.filter(({ id, key }) => !Object.hasOwn(stamps, id) || stamps[id] !== key)
  const sizeOf = (list: readonly ServerLayer[]) => list.reduce((sum, { gzBytes }) => sum + gzBytes, 0)
  const total = sizeOf(layers)
  const share = total > 0 ? sizeOf(changed) / total : 0
  if (share >= nearlyAll) return shipAll(`missing ${Math.round(share * 100)}% of payload`)
  return { toShip: changed, fallbackToFull: false }
}

/** Describes the selection in one line of the log. */
export const summarizeSelection = ({ toShip, reason }: LayerSelection): string => {
  const names = toShip.map(({ id }) => id).join(', ') || 'none'
  return reason ? `${names} (${reason})` : names
}
