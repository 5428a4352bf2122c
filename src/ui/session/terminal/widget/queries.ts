import type { Terminal } from '@xterm/xterm'

const setsColour = (payload: string) => payload !== '' && payload !== '?'

/**
 * Keeps the widget from answering a program's queries, because the back end does: with several views, the program would
 * get several answers. It also keeps programs from changing the theme's colours.
 */
export function guardTerminalQueries({ parser }: Pick<Terminal, 'parser'>): { dispose(): void } {
  const take = () => true
  const handlers = [
    parser.registerCsiHandler({ final: 'c' }, take),
    parser.registerCsiHandler({ prefix: '>', final: 'c' }, take),
    parser.registerCsiHandler({ prefix: '?', final: 'u' }, take),
    parser.registerOscHandler(11, (payload) => payload === '?' || setsColour(payload)),
    parser.registerOscHandler(10, setsColour),
    parser.registerOscHandler(12, setsColour),
  ]
  return { dispose: () => handlers.forEach((handler) => handler.dispose()) }
}
