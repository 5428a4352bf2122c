/*
 * Checks that a path reaches each kind of shell as a single word.
 */
import { expect, test } from 'vitest'
import { quoteForShell } from './shell-quoting.ts'

// `undefined` means that no quoting is offered. PowerShell's row doubles the curly apostrophe as
// well as the straight one.
test.each([
  ['/bin/zsh', '/a/plain-name.txt', '/a/plain-name.txt'],
  ['/bin/zsh', "/a/it's $HOME", "'/a/it'\\''s $HOME'"],
  ['/usr/bin/fish', "/a/it's\\", "'/a/it\\'s\\\\'"],
  ['pwsh.exe', "C:\\it's Anna’s", "'C:\\it''s Anna’’s'"],
  ['C:\\Windows\\system32\\cmd.exe', 'C:\\a b', '"C:\\a b"'],
  ['C:\\Windows\\system32\\cmd.exe', 'C:\\%PATH%', undefined],
  ['/bin/bash', '/a/two\nlines', undefined],
])('%s is given %j as one word: %j', (shell, path, expected) => {
  expect(quoteForShell(path, shell)).toBe(expected)
})
