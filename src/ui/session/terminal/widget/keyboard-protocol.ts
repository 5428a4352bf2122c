import type { Terminal } from '@xterm/xterm'

const tellsKeysApart = 1
const maxLevels = 16

/**
 * Tracks whether the running program has asked the terminal to distinguish keys such as Shift+Enter and Enter. Programs
 * undo that when they end.
 */
export function followKeyboardProtocol({ parser }: Pick<Terminal, 'parser'>): () => boolean {
  let levels: number[] = []
  parser.registerCsiHandler({ prefix: '>', final: 'u' }, ([flags]) => {
    levels = [...levels, Number(flags)].slice(-maxLevels)
    return true
  })
  parser.registerCsiHandler({ prefix: '<', final: 'u' }, ([count]) => {
    levels.splice(-(Number(count) || 1))
    return true
  })
  parser.registerEscHandler({ final: 'c' }, () => {
    levels = []
    return false
  })
  return () => ((levels.at(-1) ?? 0) & tellsKeysApart) !== 0
}
