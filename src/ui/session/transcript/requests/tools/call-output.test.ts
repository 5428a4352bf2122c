/*
 * Checks the text that is read from each source of a tool call's answer: terminal output, content
 * blocks and raw output. Each case fills just one source, so the expected text can come from
 * nowhere else.
 */
import { expect, test } from 'vitest'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { outputOf } from './call-output.ts'

/**
 * The const assertion keeps both type members literal; as plain strings they wouldn't fit the
 * union of content entries.
 */
const text = (value: string) => ({ type: 'content', content: { type: 'text', text: value } }) as const

test.each<{ name: string; call: Partial<ToolCallEntry>; output: string }>([
  {
    name: 'a terminal, without its colours',
    call: { terminalOutput: '\u001b[31mred\u001b[0m \u001b]8;;http://a\u0007link\u001b]8;;\u0007\r\n' },
    output: 'red link',
  },
  {
    name: 'a terminal that was cut off within a link',
    call: { terminalOutput: 'see \u001b]8;;http://a\nAll tests pass.' },
    output: 'see \nAll tests pass.',
  },
  {
    name: 'a progress line, in its last state',
    call: { terminalOutput: 'a\n10%\r50%\r100%\ndone' },
    output: 'a\n100%\ndone',
  },
  { name: 'a block of code', call: { content: [text('```console\nls\n  a\n```')] }, output: 'ls\n  a' },
  { name: 'several blocks', call: { content: [text('one'), text('two')] }, output: 'one\n\ntwo' },
  { name: 'a raw record', call: { rawOutput: { stdout: 'ok', code: 0 } }, output: 'ok' },
  { name: 'anything else as JSON', call: { rawOutput: [1] }, output: '[\n  1\n]' },
])('output is read from $name', ({ call, output }) => {
  // The cases hold only members that outputOf reads, hence the cast.
  expect(outputOf(call as ToolCallEntry)).toBe(output)
})
