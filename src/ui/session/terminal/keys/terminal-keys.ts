import type { Terminal } from '@xterm/xterm'
import type { PlainMessageKey } from '#contract/messages/english.ts'

export interface TerminalKey {
  id: string
  label: PlainMessageKey
  /** Drawn instead of the label. */
  symbol?: string
  mode: 'repeat' | 'hold'
  /** What a hold or a swipe up types. */
  alternate: { symbol: string; text: string }
  /** The text that the key types; missing for Ctrl, which changes the next key. */
  text?: (terminal: Pick<Terminal, 'modes'>) => string
}

/** The escape sequence of an arrow key, in the form that the program has asked for. */
const arrow = (letter: string) => (terminal: Pick<Terminal, 'modes'>) =>
  `\x1b${terminal.modes.applicationCursorKeysMode ? 'O' : '['}${letter}`

/** Keys that phone keyboards lack and that terminal programs need. */
export const terminalKeys: readonly TerminalKey[] = [
  {
    id: 'escape',
    label: 'terminal.keys.escape',
    symbol: 'Esc',
    mode: 'hold',
    alternate: { symbol: '^D', text: '\x04' },
    text: () => '\x1b',
  },
  {
    id: 'tab',
    label: 'terminal.keys.tab',
    symbol: 'Tab',
    mode: 'hold',
    alternate: { symbol: '⇤', text: '\x1b[Z' },
    text: () => '\t',
  },
  { id: 'control', label: 'terminal.keys.control', mode: 'hold', alternate: { symbol: '^C', text: '\x03' } },
  {
    id: 'left',
    label: 'terminal.keys.left',
    symbol: '←',
    mode: 'repeat',
    alternate: { symbol: '⇱', text: '\x1b[H' },
    text: arrow('D'),
  },
  {
    id: 'up',
    label: 'terminal.keys.up',
    symbol: '↑',
    mode: 'repeat',
    alternate: { symbol: '⇞', text: '\x1b[5~' },
    text: arrow('A'),
  },
  {
    id: 'down',
    label: 'terminal.keys.down',
    symbol: '↓',
    mode: 'repeat',
    alternate: { symbol: '⇟', text: '\x1b[6~' },
    text: arrow('B'),
  },
  {
    id: 'right',
    label: 'terminal.keys.right',
    symbol: '→',
    mode: 'repeat',
    alternate: { symbol: '⇲', text: '\x1b[F' },
    text: arrow('C'),
  },
]

/** The control character for a key that was typed after Ctrl, or the text itself when there is none. */
export function withControl(text: string): string {
  if (/^[a-z@[\\\]^_ ]$/i.test(text)) return String.fromCharCode(text.toUpperCase().charCodeAt(0) & 0x1f)
  return text === '?' ? '\x7f' : text
}
