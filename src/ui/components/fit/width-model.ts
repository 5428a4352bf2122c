/** A width in pixels that holds from a stage on. */
export interface StagedWidth {
  from: number
  width: number
}

/** How wide something is at every stage, so that a row is measured once and not once for each stage. */
export type WidthModel =
  | { kind: 'fixed'; width: number }
  | { kind: 'shrink'; natural: number; floor: number; from: number }
  | { kind: 'steps'; steps: readonly StagedWidth[] }
  | { kind: 'capped'; natural: number; caps: readonly StagedWidth[] }
  | { kind: 'row'; items: readonly FitPart[]; gap: number; inset: number }
  | LeafModel

/** Any markup with parts somewhere inside. `base` is all that never changes. */
export interface LeafModel {
  kind: 'leaf'
  base: number
  parts: readonly FitPart[]
  /** The flex rows that the parts stand in, with the count of their other members. */
  rows?: readonly { fixed: number; gap: number }[]
  cap?: number | undefined
}

export interface FitPart {
  model: WidthModel
  hideFrom?: number | undefined
  showFrom?: number | undefined
  /** The extra space that it takes while it is shown. */
  gap: number
  /** The leaf's place in its `rows`. */
  row?: number | undefined
}

export interface FitTree {
  gap: number
  items: readonly FitPart[]
}

export function widthAtStage(model: WidthModel, stage: number): number {
  switch (model.kind) {
    case 'fixed':
      return model.width
    case 'shrink':
      return stage < model.from ? model.natural : Math.min(model.natural, model.floor)
    case 'steps':
      return findWidth(model.steps, stage) ?? 0
    case 'capped':
      return Math.min(model.natural, findWidth(model.caps, stage) ?? Infinity)
    case 'row':
      return rowWidth(model, stage) + model.inset
    case 'leaf':
      return leafWidth(model, stage)
  }
}

/** Layout rounds to fractions of a pixel: a row that is exactly full must not count as too full. */
const roundingSlackPx = 0.5

/** The lowest stage at which the row fits, else `maxStage`. */
export function chooseFitStage(tree: FitTree, available: number, maxStage: number): number {
  for (let stage = 0; stage < maxStage; stage += 1) {
    if (rowWidth(tree, stage) <= available + roundingSlackPx) return stage
  }
  return maxStage
}

export const isShownAtStage = ({ showFrom = 0, hideFrom = Infinity }: Omit<FitPart, 'model' | 'gap'>, stage: number) =>
  stage >= showFrom && stage < hideFrom

export const gapTotal = (gap: number, members: number): number => gap * Math.max(0, members - 1)

const findWidth = (widths: readonly StagedWidth[], stage: number) => widths.findLast(({ from }) => from <= stage)?.width

const partsWidth = (parts: readonly FitPart[], stage: number) =>
  parts.reduce((sum, part) => sum + widthAtStage(part.model, stage) + part.gap, 0)

function rowWidth({ items, gap }: FitTree, stage: number): number {
  const shown = items.filter((part) => isShownAtStage(part, stage))
  return partsWidth(shown, stage) + gapTotal(gap, shown.length)
}

function leafWidth({ base, parts, rows = [], cap = Infinity }: LeafModel, stage: number): number {
  const shown = parts.filter((part) => isShownAtStage(part, stage))
  const gaps = rows.reduce(
    (sum, { fixed, gap }, index) => sum + gapTotal(gap, fixed + shown.filter(({ row }) => row === index).length),
    0,
  )
  return Math.min(cap, Math.max(0, base + partsWidth(shown, stage) + gaps))
}
