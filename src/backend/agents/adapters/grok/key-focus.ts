import { readBoxedLine } from '../shared/key-focus.ts'

/** Tells Grok's input line from its dialogs. Enter in its question for a permission would choose "always approve". */
export const keyFocus = readBoxedLine({ line: /^❯/, dialog: /\d\/\d:select|\besc close\b|No, quit n\b/i })
