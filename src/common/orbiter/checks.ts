import { isPositiveInteger, isText } from '#common/json/checks.ts'
import type { HostedAction } from './frames.ts'

/** The size of a terminal in columns or rows, or a port. */
export const isSize = (value: unknown): value is number => isPositiveInteger(value) && value <= 65_535

/**
 * Checks the action that a hosted agent or terminal is asked for. Both ends do so: neither may believe the type of what
 * came over the wire.
 */
export const isHostedAction = (action: HostedAction): boolean =>
  action.kind === 'input' ? isText(action.b64) : action.kind === 'resize' && isSize(action.cols) && isSize(action.rows)
