/*
 * Tests the filling of placeholders in three ways: a real `/bin/sh` must print a difficult name
 * back unchanged, exact texts are compared for several shells, and places where no quoting holds
 * must throw.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { fillPlaceholders } from './placeholders.ts'

/**
 * The shell is only a name here that picks the escaping rules, so those for Windows are tested on
 * other platforms too.
 */
const fill = (line: string, worktree: string, shell = '/bin/sh') =>
  fillPlaceholders(line, { worktree, source: '', repo: '', repoName: '' }, shell)

test
  .skipIf(process.platform === 'win32')
  .each([
    'printf %s {{worktree}}',
    'printf %s "{{ worktree }}"',
    "printf %s '{{worktree}}'",
    'printf %s "$(printf %s "{{worktree}}")"',
    'printf %s "${UNSET_NAME}$(printf %s {{worktree}})"',
    "true;# it's a comment\nprintf %s {{worktree}}",
    'true a\\ #"\n"; printf %s {{worktree}}',
    "# it's a comment\nprintf %s {{worktree}}",
    'true \\" "\'"; printf %s {{worktree}}',
  ])('the shell reads the name as it is in: %s', (line) => {
  // Quotes of both kinds, a backslash, a backquote and `$(exit 1)` in one name: anything the shell
  // interprets changes the output.
  const name = '/a b;$(exit 1)`x`\'"\\ *&!#~ü'
  expect(execFileSync('/bin/sh', ['-c', fill(line, name)], { encoding: 'utf8' })).toBe(name)
})

// `{{Names}}` has no value and stays. Inside open quotes, `cmd.exe` gets the bare value; outside,
// the value brings its own.
test.each([
  ['cd {{worktree}} && docker ps -f {{Names}}', '/a/b-1', '/bin/sh', 'cd /a/b-1 && docker ps -f {{Names}}'],
  ['cd {{worktree}}', 'C:\\a&b', 'cmd.exe', 'cd "C:\\a&b"'],
  ['cd "{{worktree}}\\src"', 'C:\\a&b', 'cmd.exe', 'cd "C:\\a&b\\src"'],
  ['cd {{worktree}}\\src', 'C:\\a ;$b', 'pwsh.exe', 'cd C:\\a` `;`$b\\src'],
  ["cd '{{worktree}}'", "C:\\it's", 'powershell.exe', "cd 'C:\\it''s'"],
])('%s with %s in %s', (line, name, shell, expected) => {
  expect(fill(line, name, shell)).toBe(expected)
})

// The line break is refused for being a control character, even though the comment around it is
// plain text.
test.each([
  ['echo `ls {{worktree}}`', '/a`b', '/bin/sh'],
  ['cat <<E\n{{worktree}}\nE', '/a$(b)', '/bin/sh'],
  ['echo \\{{worktree}}', '/a;b', '/bin/sh'],
  ['echo "$(case a in a) ls {{worktree}};; esac)"', '/a$(b)', '/bin/sh'],
  ['true # {{worktree}}', '/a\nb', '/bin/sh'],
  ['cd "{{worktree}}"', 'C:\\%PATH%', 'cmd.exe'],
])('no quotes make it safe: %s', (line, name, shell) => {
  expect(() => fill(line, name, shell)).toThrow('cannot be filled in safely')
})
