import type { TerminalAction } from '#common/terminal/actions.ts'
import type { HostedAction } from './frames.ts'

/**
 * The text whose SHA-256 (64 lowercase hexadecimal characters) is an action's digest. A view hashes what was typed as
 * text, an Orbiter gets it as bytes, so one action has two digests; members always stand in this order.
 */
export function actionText(action: TerminalAction | HostedAction): string {
  const { kind } = action
  if (kind === 'resize') return JSON.stringify({ kind, cols: action.cols, rows: action.rows })
  return JSON.stringify('data' in action ? { kind, data: action.data } : { kind, b64: action.b64 })
}
