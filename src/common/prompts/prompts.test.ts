import { expect, test } from 'vitest'
import { promptPresets } from '#contract/prompts/presets.ts'
import { injectContextBlock, injectedContextEnd, stripInjectedContext } from './injected-context.ts'
import { sessionOriginFromPromptHead } from './prompt-origin.ts'
import { sessionTitleFromPrompt } from './session-title.ts'

const inbox = '<orvane-inbox>\n2 unread\n</orvane-inbox>'
const item = '<orvane-context-item id="n1" size="12289"/>'

test.each([
  ['a prompt', inbox, 'Fix it'],
  ['a prompt that begins with an empty line', `${item}\n\n${inbox}`, '\nFix it\n'],
  ['a block without a body', item, 'Fix it'],
  ['a prompt that quotes an injected one', inbox, `Why this?\n${inbox}\n\n${injectedContextEnd}\n\nhello`],
  ['a block that quotes the end', `<orvane-inbox>\n${injectedContextEnd}\n</orvane-inbox>`, 'Fix it'],
  ['no prompt at all', inbox, ''],
])('what was put in front comes off again: %s', (_name, block, text) => {
  const { text: prompt, injected } = injectContextBlock(block, text)
  expect(injected).toBe(true)
  expect(prompt.startsWith(`${block}\n\n${injectedContextEnd}`)).toBe(true)
  expect(stripInjectedContext(prompt)).toBe(text)
})

test.each(['Note: <orvane-inbox>x</orvane-inbox>', '<b>x</b>', `${inbox} and more`])('%s is refused', (block) => {
  const result = injectContextBlock(block, 'Fix it')
  expect(result).toMatchObject({ text: 'Fix it', injected: false })
  expect(result.refusal).toMatch(/^block does not open and close .* — it would render .* Register the tag\.$/)
})

test('a prompt that nobody touched stays as it is', () => {
  expect(injectContextBlock(null, 'Fix it')).toEqual({ text: 'Fix it', injected: false })
  expect(stripInjectedContext(`${inbox}\n\nwritten by hand`)).toBe(`${inbox}\n\nwritten by hand`)
})

const envelope = (attributes: string) => `<orvane-session-message ${attributes}>\nOnly this…\n</orvane-session-message>`

test.each([
  ['session="s-1" task="t-1"', { kind: 'session', sessionId: 's-1', taskId: 't-1', via: 'session_send' }],
  [
    'session="session:s-1" role="reviewer"',
    { kind: 'session', sessionId: 's-1', via: 'session_start', role: 'reviewer' },
  ],
  ['session="s-1" role="other"', { kind: 'session', sessionId: 's-1', via: 'session_start' }],
  ['session="../s"', undefined],
  ['task="t-1"', undefined],
])('the sender of a prompt with %s', (attributes, expected) => {
  const { text } = injectContextBlock(`${inbox}\n\n${envelope(attributes)}`, 'Look at this')
  expect(sessionOriginFromPromptHead(`\n${text}`, 'Look at this')).toEqual(expected)
})

test('a tag in the own text names no sender', () => {
  const own = envelope('session="s-1"')
  expect(sessionOriginFromPromptHead(own, own)).toBeUndefined()
})

test.each([
  ['add a login page and', 'Add a login page'],
  ['\n  \n  fix   the\tbuild. Then deploy it', 'Fix the build'],
  ['Update v1.2.3 of the client', 'Update v1.2.3 of the client'],
  ['1. Fix the login. It fails\n2. Test it', '1. Fix the login'],
  ['Hi! Please fix the build; it fails', 'Hi! Please fix the build'],
  [
    'Rewrite the settings page so that every label lines up with its control',
    'Rewrite the settings page so that every label',
  ],
  ['Comment on src/cart.js:17 [comment:39183794-aa]\n> total', 'Comment on src/cart.js:17'],
  ['Comment on src/cart.js:17 [comm…', 'Comment on src/cart.js:17'],
  ['and', 'And'],
  ['...', '...'],
  [`${'x'.repeat(49)}😀y`, `X${'x'.repeat(48)}`],
  ['https://git.test/shop/1', 'https://git.test/shop/1'],
  [' \n ', ''],
  [`${promptPresets[1].content}\n\nWith tests.`, 'Implement'],
])('the title of "%s"', (prompt, expected) => {
  expect(sessionTitleFromPrompt(prompt)).toBe(expected)
})
