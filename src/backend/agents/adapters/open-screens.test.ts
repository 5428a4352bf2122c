import { expect, test } from 'vitest'
import { terminalMembers as claude } from './claude-code/terminal/members.ts'
import { terminalMembers as codex } from './codex/terminal.ts'
import { terminalMembers as copilot } from './copilot/terminal.ts'

/** Last lines that the programs were seen to show: of a command's screen, and of their input. */
test.each([
  ['Claude Code', claude(() => null), '←/→ to switch · esc to close', '⏵⏵ auto mode on (shift+tab to cycle)'],
  ['Codex', codex, '│ esc close · ↑/↓ read · f3 find …', '← for agents · ? for shortcuts'],
  ['Codex', codex, 'r retry   f fork   ←/esc command center   ^c/q exit   ^t transcript', '? for shortcuts'],
  ['Copilot', copilot, '? learn more · esc cancel\n──────', '● Working · 30 B esc esc interrupt'],
])('a screen that a command of %s has opened takes no prompt', (_name, { terminalDialogPattern }, open, input) => {
  const isDialog = (screen: string) => screen.search(terminalDialogPattern!) !== -1
  expect([`Usage\n${open}\n\n`, `Usage\n${open}\n${input}\n`].map(isDialog)).toEqual([true, false])
})
