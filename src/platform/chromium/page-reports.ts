import { textOf, type JsonRecord } from '#common/json/read.ts'
import type { KeyPress, PageEvents } from '../page.ts'
import type { Rectangle } from '../window.ts'
import type { DevtoolsSession } from './devtools.ts'

/** What a page's own script reports about its window; see `watchPage`. */
export interface PageReports {
  /** A page of this origin is about to open. */
  heading: [origin: string, browser: DevtoolsSession]
  began: [state: { dark: boolean; focused: boolean }]
  /** The window was placed. `point` lies on its display. */
  placed: [devicePixelRatio: number, point: Pick<Rectangle, 'x' | 'y'>]
  screens: []
  dark: [dark: boolean]
  /** The browser asks whether the page may go; the answer is owed. */
  leaving: [answer: (mayLeave: boolean) => void]
}

export function readKeyPress(fields: JsonRecord): KeyPress {
  return {
    key: textOf(fields.key) ?? '',
    code: textOf(fields.code) ?? '',
    control: fields.control === true,
    meta: fields.meta === true,
    alt: fields.alt === true,
    shift: fields.shift === true,
    isAutoRepeat: fields.isAutoRepeat === true,
  }
}

export interface ConsoleCall {
  type: string
  args: { value?: unknown; description?: string }[]
  stackTrace?: { callFrames: { url: string; lineNumber: number }[] }
}

const consoleLevels: Record<string, PageEvents['console'][0]['level']> = {
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
}

/** One line of a page's console, as the browser describes it. */
export function readConsoleCall({ type, args, stackTrace }: ConsoleCall): PageEvents['console'][0] {
  const place = stackTrace?.callFrames[0]
  return {
    level: consoleLevels[type] ?? 'info',
    text: args.map(({ value, description }) => description ?? String(value as string)).join(' '),
    line: (place?.lineNumber ?? -1) + 1,
    sourceId: place?.url ?? '',
  }
}
