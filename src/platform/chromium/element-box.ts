import { finiteNumberOf, recordOf } from '#common/json/read.ts'
import type { Rectangle } from '#platform/window.ts'

/** The smallest box around an element, from the four corners that the DevTools protocol's box model gives. */
export function elementBoxFromBoxModel(result: unknown): Rectangle | undefined {
  const border = recordOf(recordOf(result)?.model)?.border
  if (!Array.isArray(border) || border.length !== 8) return undefined
  const corners = border.flatMap((each) => finiteNumberOf(each) ?? [])
  if (corners.length !== 8) return undefined
  const along = (axis: 0 | 1) => corners.filter((_, index) => index % 2 === axis)
  const [x, y] = [Math.min(...along(0)), Math.min(...along(1))]
  return { x, y, width: Math.max(...along(0)) - x, height: Math.max(...along(1)) - y }
}
