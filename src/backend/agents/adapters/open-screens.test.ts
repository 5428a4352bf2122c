/*
 * Checks how the adapters read the end of a terminal screen: whether keys would reach the
 * program's input line or a dialog, and for Auggie also why a turn has failed. Screens are plain
 * strings that are split into lines and handed to each reader, together with the text that was
 * typed. The table `programs` pairs each reader with screens of both kinds, and one parameterised
 * test runs them all beneath the same misleading conversation. Antigravity stands outside the
 * table, since its reader is expected to answer `dialog` or `unknown` here, but not `line`.
 */
import { expect, test } from 'vitest'
import { readKeyFocus as antigravity } from './antigravity/program.ts'
import { terminalMembers as auggie } from './auggie/terminal.ts'
import { terminalMembers as claude } from './claude-code/terminal/members.ts'
import { terminalMembers as codex } from './codex/terminal.ts'
import { terminalMembers as copilot } from './copilot/terminal.ts'
import { keyFocus as grok } from './grok/key-focus.ts'
import { readKeyFocus as openCode } from './opencode/key-focus.ts'
import { terminalMembers as pi } from './pi/terminal.ts'

const rule = '─'.repeat(46)
/**
 * The lower edge of OpenCode's input box. It stands in a `line` screen and also beneath the
 * command list, which is a dialog, so the edge alone must not decide.
 */
const heavyRule = `  ╹${'▀'.repeat(43)}`
/** The dialogs of the programs, quoted in a conversation, where they must not be taken for dialogs. */
const chat = `
❯ 1. Yes
› 1. Explain the code
  2. Press Enter to continue
> 1. Do you trust the files in this folder? (y)
  ┃  1 (●) Yes, 1/4:select
  Allow once   Allow always   Reject
Press Enter to continue, or esc to cancel
`
/**
 * Draws an input box as two rules around `line`, with the footer beneath: `boxed('› /model')`
 * gives three lines and no footer. Some dialogs are built with it too, so a reader can't take the
 * frame as proof of an input line.
 */
const boxed = (line: string, ...below: string[]) => [rule, line, rule, ...below].join('\n')

/** The ends of screens that the programs were seen to draw, some of them in a narrow window. */
const programs = {
  'Claude Code': {
    read: claude(() => null).terminalKeyFocus,
    lines: [
      boxed('❯ ', '  ⏵⏵ auto mode on (shift+tab to cycle) · ← for agents'),
      boxed('❯ Press Enter to continue', '  ⏸ manual mode on · esc to interrupt'),
      boxed('! ls', '  ! for shell mode'),
      boxed('❯ ', '  ! for shell mode        esc twice to clear input', '  / for commands', '  @ for file paths'),
    ],
    dialogs: [
      `${rule}\n Create file\n Do you want to create hello.txt?\n ❯ 1. Yes\n   2. No\n\n tab to amend · esc to cancel`,
      `${rule}\n Trust this folder?\n\n ❯ No, exit\n   Yes, I trust this folder\n\n enter to confirm · esc to cancel`,
      ' Security notes:\n\n 1. Claude can make mistakes.\n\n Press Enter to continue\n',
      '  ◐ Medium effort (default) ←/→ to adjust\n\n  ↑/↓ to navigate · enter to save · esc to cancel',
      '  Show tips    on\n  ↓ 17 more\n\n  ↓ to navigate · ↑ to switch tabs · esc to go back',
      `${rule}\n  Showing detailed transcript · ctrl+o to toggle · ↑/↓ to scroll`,
      boxed('❯ describe a task for a new session', '  enter to return · space to reply · ctrl+x to remove'),
    ],
  },
  Codex: {
    read: codex.terminalKeyFocus,
    lines: [
      boxed('› Ask Codex to do anything', '  ? for shortcuts'),
      boxed('› 1. First', '  scripted default · /repo · 1. First', '  ← for agents · ? for shortcuts     ⚠ 2 warnings'),
      boxed('› /model'),
    ],
    dialogs: [
      '› 1. Yes, proceed (y)\n  2. No, and tell Codex what\n     to do (esc)\n\n  Press enter to confirm or esc to cancel',
      '› 1. Trust and continue\n  2. Back\n\n  enter continue · esc back · ^c quit',
      'Usage\n│ esc close · ↑/↓ read · f3 find …\n',
      'r retry   f fork   ←/esc command center   ^c/q exit   ^t transcript\n\n',
    ],
  },
  Copilot: {
    read: copilot.terminalKeyFocus,
    lines: [
      boxed('❯', ' ← open sidebar · Interactive · / commands · ? help         scripted'),
      boxed('❯ 1. First', ' ◎ Working · 84 B esc esc interrupt'),
      boxed('Start of Prompt Indicator', '  Loading: 2 skills        scripted'),
      `╻${'▄'.repeat(40)}\n┃ Press Enter to select, or esc to cancel\n╹${'▀'.repeat(40)}\n Interactive · Allow All · @ files · # issues`,
    ],
    dialogs: [
      `╭${rule}╮\n│ Create file │\n│ ${rule} │\n│ ❯ 1. Yes │\n│ ↑/↓ to navigate · enter to select · esc to │\n│  cancel │\n╰${rule}╯`,
      boxed('❯  Search models…', ' ↑/↓ to navigate · enter to select · esc to cancel'),
      `Usage\n? learn more · esc cancel\n${rule}`,
      boxed('❯', ' any key close help                 scripted'),
    ],
  },
  Pi: {
    read: pi.terminalKeyFocus,
    lines: [
      boxed('', '/repo (master)', '0.0%/128k (auto)'),
      boxed('1. First\n2. Second', '/repo (master)', '0.0%/128k'),
    ],
    dialogs: [
      boxed(' Trust project folder?\n → Trust\n   Do not trust\n\n ↑↓ navigate  enter select  escape/ctrl+c cancel\n'),
      boxed('>\n→ ✓ scripted\n\n  Enter to select · Escape/Ctrl+C to cancel', '/repo (master)', '0.0%/128k (auto)'),
    ],
  },
  Grok: {
    read: grok,
    lines: [
      `  ╭${rule}╮\n  │ ❯ All done.      │\n  ╰${rule} scripted ─╯\n\n  Tab/→:accept suggestion  │  Shift+Tab:mode\n`,
    ],
    dialogs: [
      "  ┃  1 (●) Yes, and don't ask again\n  ┃  2 (○) No, reject\n  ┃\n\n  1/4:select  │  Tab:next option  │  Ctrl+o:\n",
      'Do you trust the contents of this directory?\n\n  Yes, proceed     y\n  No, quit         n\n\n    Grok Build  1.0.41',
    ],
  },
  OpenCode: {
    read: openCode,
    lines: [`  ┃\n  ┃  Build · scripted local\n${heavyRule}\n   /repo              15 (0%)  ctrl+p commands\n`],
    dialogs: [
      '  ┃  △ Permission required\n  ┃\n  ┃   Allow once   Allow always   Reject\n  ┃\n  ┃  ctrl+f fullscreen  ⇆ select  enter confir\n  ┃\n',
      `       Commands                    esc\n\n       Search\n\n  ┃  Build · scripted local\n${heavyRule}\n`,
    ],
  },
  Auggie: {
    read: auggie.terminalKeyFocus,
    lines: [
      boxed('›', ' ? to show shortcuts                /repo'),
      boxed('/ Enter command...', ...Array.from({ length: 11 }, (_, at) => `    command ${at}`)),
    ],
    dialogs: [
      ' → Continue\n\n   Press return to continue, or esc to skip\n',
      ' [↑↓] Navigate • [Enter] Confirm\n\n Press 1/2/3/4 to select directly • Esc to skip\n',
      `╭${rule}╮\n│  Tool Approval Required │\n╰${rule}╯\n [A]llow [D]eny\n`,
      `╭${rule}╮\n│  ● Scripted │\n╰${rule}╯\n [↑↓] Navigate • [Enter] Select • [Esc] Cancel`,
    ],
  },
}

// Each program gets a test of its own, named by its key in the table.
test.each(Object.entries(programs))('%s: only what stands at its line takes the keys', (_name, program) => {
  const { read, lines, dialogs } = program
  // The quoted dialogs go above every screen, so a reader that searches the whole text instead of
  // its end would answer `dialog` for the `line` screens. The blank lines at the end stand for
  // unused rows, which must not hide what is above them. The empty second argument means that
  // nothing was typed.
  const focusOf = (end: string) => read!(`${chat}\n${end}\n\n`.split('\n'), '')
  // Each answer is paired with its screen, so that a failure shows which one was misread.
  expect(lines.map((end) => [end, focusOf(end)])).toEqual(lines.map((end) => [end, 'line']))
  expect(dialogs.map((end) => [end, focusOf(end)])).toEqual(dialogs.map((end) => [end, 'dialog']))
})

test('of a program whose line nobody has seen, a list that was typed is no question', () => {
  const typed = 'Do this:\n1. First\n2. Second'
  const screen = ['Pick one', '> 1. First', '  2. Second']
  // The same screen is read twice. With nothing typed, the list is a dialog; when the typed text
  // holds the same two items, it may be just that text on display, so the answer drops to
  // `unknown`.
  expect([antigravity(screen, ''), antigravity(screen, typed)]).toEqual(['dialog', 'unknown'])
  // Once other output and a bare `> ` follow the list, it no longer counts as a question, even
  // though nothing was typed.
  expect(antigravity([...screen, 'Done.', '> '], '')).toBe('unknown')
})

test('Auggie shows why a turn has failed right above its line, and nowhere else', () => {
  // The message is broken over two lines within its quotes, and a line with a request id follows.
  const error = 'API Error: "unavailable: HTTP error: 503\nService Unavailable"\n  ⎿ Request ID: 5d84-d342'
  const read = (said: string) =>
    auggie.terminalShownFailure(`${said}\n${boxed('›', ' ? to show shortcuts')}`.split('\n'))
  // The expected reason has lost the `API Error:` label, the quotes and the request id, and its
  // line break has become a space.
  expect(read(`› Go\n\n${error}`)).toBe('unavailable: HTTP error: 503 Service Unavailable')
  // Neither is the failure of the last turn: in the first a newer prompt stands below the error,
  // and in the second the error is part of a reply, with a bullet before it and its further lines
  // indented.
  expect([read(`${error}\n\n› Again`), read(`● ${error.replaceAll('\n', '\n  ')}`)]).toEqual([undefined, undefined])
})
