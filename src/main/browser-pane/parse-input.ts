/*
 * Checks values of unknown shape from a page's interface against schemas, so that callers get
 * typed input, answers, moves and sizes or an exception. Sizes are also brought into range, and an
 * address has to pass parsePageUrl. Zod drops keys that a schema doesn't name, so what comes out
 * has the listed fields alone.
 */
import { z } from 'zod'
import type { PageAnswer, PageInput, PageMove, PageSize } from '#common/browser/pages.ts'
import { browserLimits, historyActions } from '#common/browser/operations.ts'
import { parsePageUrl } from '#common/browser/parse-operation.ts'
import { BrowserOperationError } from './errors.ts'

const place = { x: z.number(), y: z.number(), modifiers: z.int() }

const inputSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal(['mousePressed', 'mouseReleased', 'mouseMoved']),
    ...place,
    button: z.enum(['none', 'left', 'middle', 'right', 'back', 'forward']),
    buttons: z.int(),
    clickCount: z.int(),
  }),
  z.object({ type: z.literal('mouseWheel'), ...place, deltaX: z.number(), deltaY: z.number() }),
  z.object({
    type: z.literal(['keyDown', 'keyUp']),
    key: z.string(),
    code: z.string(),
    windowsVirtualKeyCode: z.int(),
    location: z.int(),
    autoRepeat: z.boolean(),
    modifiers: z.int(),
    text: z.string().optional(),
    commands: z.array(z.string()).optional(),
  }),
  z.object({ type: z.literal('text'), text: z.string() }),
])
const minSidePx = 100
/**
 * Rounds before it limits, so a side is a whole number: 40.4 becomes 40 and then 100, and 640.5
 * becomes 641. A size out of range is thus corrected, not refused.
 */
const side = z
  .number()
  .transform((pixels) => Math.max(minSidePx, Math.min(browserLimits.viewportMaxPx, Math.round(pixels))))
const sizeSchema = z.object({ width: side, height: side })
const moveSchema = z.union([z.object({ url: z.string() }), z.object({ action: z.enum([...historyActions, 'stop']) })])

const answerSchema = z.union([
  z.object({ accept: z.boolean(), text: z.string().optional() }),
  z.object({ choice: z.int().min(0).nullable() }),
])

export const parsePageInput = (value: unknown): PageInput => inputSchema.parse(value) as PageInput
export const parsePageAnswer = (value: unknown): PageAnswer => answerSchema.parse(value) as PageAnswer
export const parsePageSize = (value: unknown): PageSize => sizeSchema.parse(value)

/**
 * The union tries the url first, so a value with both keys comes out as a url without its action.
 * That makes the check for 'action' decisive.
 */
export function parsePageMove(value: unknown): PageMove {
  const move = moveSchema.parse(value)
  if ('action' in move) return move
  const address = parsePageUrl(move.url)
  if (!address.ok) throw new BrowserOperationError(address.error.code, address.error.message)
  return { url: address.value }
}
