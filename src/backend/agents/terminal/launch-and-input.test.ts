/*
 * Tests the rules for launching a terminal program and feeding it input, without starting one.
 * Keys and pasted text go through pure functions, permission answers and setting adoption are
 * judged from plain objects, and MCP files, folder placement and file tails work on temporary
 * folders on disk. No test depends on another.
 */
import { existsSync, mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { defaultModelKey } from '#common/agents/capabilities.ts'
import { launchSelectOption } from '#common/agents/selection/config-options.ts'
import { fitOverridesToCatalog } from '#common/agents/selection/fit-overrides.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { readFileTail } from './binding/file-tail.ts'
import { emptyLineScan, scanTypedInput, toTypedText } from './input/typed-text.ts'
import { createFolderPlacement } from './observed/folder-placement.ts'
import { decideCliSettingAdoption } from './observed/setting-adoption.ts'
import { answerTerminalPermission, terminalPermissionOptions } from './requests/permission-options.ts'
import { createSessionFolders } from './session-folders.ts'

// Sequences ending in `u` carry a key code, then the modifiers plus one, then the event. So
// `13;2u` is Shift+Enter and submits nothing, `13;1:3u` is only the release of Enter, and `99;5u`
// is Ctrl+C, which empties the line. 57399 falls in the function key range, so it leaves no text
// to submit.
test.each([
  ['a\r', true],
  ['\r', false],
  ['a\x15\r', false],
  ['\x1b[200~a\rb\x1b[201~', false],
  ['\x1b[200~a\x1b[201~\r', true],
  ['\x1b[A\x1bOP\r', false],
  ['\x1b[97u\x1b[13u', true],
  ['a\x1b[13;2u', false],
  ['a\x1b[13;1:3u', false],
  ['a\x1b[99;5u\r', false],
  ['\x1b[57399u\r', false],
])('the keys %j submit a prompt: %s', (keys, submits) => {
  expect(scanTypedInput(emptyLineScan, keys).submittedPrompt).toBe(submits)
})

test('a program that takes no pastes gets a text as one line, without any key', () => {
  // CR LF shrinks to one line feed and then to one blank, the tab becomes a blank, and \x03 and
  // \x9b are both dropped as control characters.
  expect(toTypedText('a\r\nb\tc\x03\x9b', false)).toBe('a b c')
})

test.each(['../out.json', '/tmp/out.json', '.'])('an MCP file at %s is refused, and leaves no folder', (name) => {
  using root = temporaryFolder({})
  const folders = createSessionFolders(root.path)
  // The valid name stands first, so a writer that created files while still checking names would
  // leave the folder behind and fail the next check.
  expect(() => folders.writeMcpFiles('s', { 'a/b.json': '', [name]: '' })).toThrow(`escapes its folder: ${name}`)
  expect(existsSync(folders.pathOf('s', 'mcp'))).toBe(false)
})

test('rules are offered once for each destination, other suggestions one by one', () => {
  const rule = (toolName: string) =>
    ({ type: 'addRules', behavior: 'allow', destination: 'session', rules: [{ toolName }] }) as const
  const suggestions = [
    rule('Read'),
    { type: 'setMode', mode: 'acceptEdits', destination: 'session' },
    rule('Bash'),
  ] as never
  const options = terminalPermissionOptions(suggestions)
  // Three suggestions lead to four answers: allow once, the rule, the mode, and deny. The Bash
  // rule gets no option because the Read rule has the same destination.
  expect(options.map(({ optionId }) => answerTerminalPermission(suggestions, optionId))).toEqual([
    { allow: true },
    { allow: true, updatedPermissions: [rule('Read')] },
    { allow: true, updatedPermissions: [suggestions[1]] },
    { allow: false },
  ])
  expect(options[1]!.name).toContain('Read')
})

test.each([
  {
    name: 'modes that launch alike are not told apart',
    value: 'b',
    alike: true,
    expected: { kind: 'indistinguishable' },
  },
  {
    name: 'a choice that is not applied yet stays',
    value: 'b',
    chosen: 'c',
    expected: { applied: { modeId: 'b' }, overrides: { modeId: 'c' }, persist: false },
  },
])('$name', ({ value, alike, chosen = 'a', expected }) => {
  // The report moves from a to b. If both modes give the same launch arguments, nothing can be
  // concluded. If c is chosen while a is applied, b is noted as applied and c stays the override.
  const decision = decideCliSettingAdoption({
    setting: 'mode',
    value,
    effortOption: undefined,
    reports: { mode: 'a' },
    overrides: { modeId: chosen },
    applied: { modeId: 'a' },
    sanitize: (picks) => picks,
    modeArgs: (mode) => (alike ? [] : [mode]),
  })
  expect(decision).toMatchObject(expected)
})

test('an effort that a program takes only when it starts is kept for its next start', () => {
  const values = ['low', 'high'].map((value) => ({ value, name: value }))
  const effortOption = launchSelectOption({ id: 'effort', name: 'Effort', category: 'thought_level', values })
  const catalog = {
    availableModes: [],
    currentModeId: null,
    defaultModelId: null,
    configOptionsByModel: { [defaultModelKey]: [effortOption] },
  }
  const decision = decideCliSettingAdoption({
    setting: 'effort',
    value: 'high',
    effortOption,
    reports: { effort: 'low' },
    overrides: {},
    applied: {},
    sanitize: (picks) => fitOverridesToCatalog(catalog, picks) ?? {},
    modeArgs: undefined,
  })
  expect(decision).toMatchObject({ persist: true, overrides: { launchConfigOverrides: { effort: 'high' } } })
})

test('a folder is placed by where it really lies, and a nested repository is elsewhere', async () => {
  using top = temporaryFolder({ 'root/.git': '', 'root/src/a': '', 'root/nested/.git': '', 'root/nested/deep/a': '' })
  mkdirSync(join(top.path, 'other'))
  symlinkSync(join(top.path, 'other'), join(top.path, 'root/link'))
  const place = createFolderPlacement(join(top.path, 'root'))
  // `gone` doesn't exist and still counts by its path, `nested/deep` lies below another `.git`,
  // and `link` leads to `other`, beside the root.
  const placed = ['', 'src', 'gone', 'nested/deep', 'link'].map((name) => place(join(top.path, 'root', name)))
  expect(await Promise.all(placed)).toEqual(['root', 'inside', 'inside', 'outside', 'outside'])
})

test('the tail of a file holds whole lines only', () => {
  using folder = temporaryFolder({ file: 'one\ntwo\nthree\nunfin' })
  const tail = (budget: number, from: number, name = 'file') => readFileTail(join(folder.path, name), budget, from)
  // The file has 19 bytes. Offset 4 skips `one`; a budget of 13 starts at the `o` of `two`, so
  // that cut line is left out. `unfin` lacks a line feed and never appears. An offset past the end
  // gives an empty text, a missing file null.
  expect([tail(100, 4), tail(13, 0), tail(100, 50), tail(100, 0, 'none')]).toEqual([
    'two\nthree\n',
    'three\n',
    '',
    null,
  ])
})
