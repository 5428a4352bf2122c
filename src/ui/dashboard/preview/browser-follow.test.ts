/*
 * Tells the rules for the browser pane as a table, in which the state before and the state now are
 * short texts. Read from top to bottom, the names of the rows form one account of the rules.
 */
import { expect, test } from 'vitest'
import { decideBrowserPaneFollow } from './browser-follow.ts'

/** `task session flag shown`: what was so before. */
const stateOf = (text: string) => {
  // `t a on -` becomes item `t`, session `a`, a raised flag and nothing shown.
  const [itemId = '', sessionId = '', flag, shown] = text.split(' ')
  return { itemId, sessionId, flag: flag === 'on', shown: shown === '-' ? undefined : shown }
}

// An empty `before` stands for no earlier state. A room without `empty` has a filled pane, and one
// without `narrow` has space for two.
test.each([
  ['a task whose browser is open brings it along', '', 't a on -', 'empty', 'open-pane'],
  ['not over its conversation', '', 't a on -', 'empty narrow', 'none'],
  ['nor in the place of another pane', '', 't a on -', '', 'none'],
  ['a browser that is seen counts as open', 'x y on -', 't a off a', '', 'set-flag a true'],
  ['whoever closes the pane closes the browser', 't a on a', 't a on -', 'empty', 'set-flag a false'],
  ['an agent that opens its browser shows it, whatever stands there', 't a off -', 't a on -', 'narrow', 'open-pane'],
  ['and can close it', 't a on a', 't a off a', '', 'close-pane'],
  ['another session’s browser takes the place', 't a on a', 't b on a', '', 'follow b'],
  ['or the pane goes', 't a on a', 't b off a', '', 'close-pane'],
  ['but stays where it covers the conversation', 't a on a', 't b off a', 'narrow', 'none'],
  ['where none was seen, another session’s comes if there is room', 't a off -', 't b on -', 'empty', 'open-pane'],
])('%s', (_rule, before, now, room, expected) => {
  const decision = decideBrowserPaneFollow({
    ...stateOf(now),
    prev: before ? stateOf(before) : undefined,
    paneEmpty: room.includes('empty'),
    narrow: room.includes('narrow'),
  })
  // Joins the values in the order of their properties, so `set-flag a false` is kind, session and
  // flag.
  expect(Object.values(decision).join(' ')).toBe(expected)
})
