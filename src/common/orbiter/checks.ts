import { isPositiveInteger, isText } from '#common/json/checks.ts'
import type { HostedAction } from './frames.ts'

/** Of a terminal, in columns or rows; a port is one too. */
export const isSize = (value: unknown): value is number => isPositiveInteger(value) && value <= 65_535

/** Both ends ask: neither may believe the type of what came over the wire. */
export const isHostedAction = (action: HostedAction): boolean =>
  action.kind === 'input' ? isText(action.b64) : action.kind === 'resize' && isSize(action.cols) && isSize(action.rows)
