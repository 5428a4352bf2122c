/*
 * Checks which command lines are answered in the terminal, with which exit code and text, and
 * which ones let the start go on.
 */
import { expect, test } from 'vitest'
import { answerCommandLine } from './command-line.ts'

test.each([
  [['--version'], 0, /^1\.2\.3$/],
  [['--new-window', '-h'], 0, /--user-data-dir=FOLDER/],
  [['--halp'], 2, /no option --halp/],
  [['--user-data-dir'], 2, /takes a folder/],
  [['--end=now'], 2, /--end takes no value/],
  [['--user-data-dir', '/data', 'stop'], 2, /"stop" is neither an option nor a link/],
])('%j is answered in the terminal', (args, exitCode, text) => {
  expect(answerCommandLine(args, '1.2.3')).toEqual({ exitCode, text: expect.stringMatching(text) as string })
})

test.each([
  [[]],
  [['--user-data-dir', '/data of mine', '--quit=self']],
  [['--profile=default', '--', '--help']],
  [['orvane://task/1']],
])('%j starts Orvane', (args) => {
  // Null even for `--help` where it stands behind `--`, since words after that mark are no
  // options.
  expect(answerCommandLine(args, '1.2.3')).toBeNull()
})
