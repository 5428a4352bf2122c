/*
 * Checks how a command line is reduced to what may be stored and counted: the subject it counts
 * under, the bits of its shape, and the form in which a path is shown. The cases are tables of
 * input and expected result, and no command in them is ever run. A subject is made in two stages,
 * the steps first and then their labels, so one list of steps can be labelled with different
 * vocabularies.
 */
import { expect, test } from 'vitest'
import { commandShape, shapeFlags } from './command-shape.ts'
import { commandSteps, commandSubject } from './command-steps.ts'
import { relativizeCommandPath } from './display-path.ts'

/**
 * With this vocabulary a label ends after the fixed words.
 */
const unlearned = { knows: () => false, takesArguments: () => false }

// A subject is undefined for two reasons: the steps are null once a secret is seen, even inside a
// nested shell, or the list is empty because only ignored programs such as `cd` ran. After an
// unknown option, just the program counts, since the next word could be the option's value.
test.each([
  { command: 'cd web && npm run test -- --watch=false | tail -5', subject: 'execute:npm run test | tail' },
  { command: 'git -C /srv/app --no-pager log --oneline', subject: 'execute:git log' },
  { command: 'NODE_ENV=test timeout 30s node script.js > out.txt 2>&1', subject: 'execute:node' },
  { command: 'git commit -m "$(cat <<\'EOF\'\nMend; rm -rf / it\nEOF\n)"', subject: 'execute:git commit' },
  { command: 'cat <<EOF > a.txt\nrm -rf /\nEOF\nmake all', subject: 'execute:cat | make' },
  { command: 'bash -lc "cargo test && git push"', subject: 'execute:cargo test | git push' },
  { command: 'for file in *.ts; do prettier "$file"; done', subject: 'execute:prettier' },
  { command: 'git --strange-option status', subject: 'execute:git' },
  { command: 'API_TOKEN=abc curl example.com', subject: undefined },
  { command: 'cd src', subject: undefined },
  { command: 'bash -c "GH_TOKEN=1 gh pr list"; ls', subject: undefined },
  { command: 'echo "unclosed', subject: undefined },
])('$command counts as $subject', ({ command, subject }) => {
  expect(commandSubject(commandSteps(command), unlearned)).toBe(subject)
})

test('words after a program count once they are known to be no arguments', () => {
  const steps = commandSteps('make build; docker compose up; docker run alpine')
  // The prefix is the label so far: `docker run` with `alpine` is refused, while `make` with
  // `build` passes.
  const learned = { ...unlearned, knows: (prefix: string, word: string) => `${prefix} ${word}` !== 'docker run alpine' }
  expect(commandSubject(steps, unlearned)).toBe('execute:make | docker compose | docker run')
  expect(commandSubject(steps, learned)).toBe('execute:make build | docker compose up | docker run')
})

test.each<{ command: string; flags: (keyof typeof shapeFlags)[]; parts: number }>([
  { command: 'ls src', flags: [], parts: 1 },
  { command: 'cd /work/app && git status', flags: ['cd_git', 'multi'], parts: 2 },
  { command: 'echo "$HOME" > /etc/hosts', flags: ['variable', 'dquote_dollar', 'redirect', 'outside_path'], parts: 1 },
  { command: 'cat ../other/$(ls) 2>&1 | sudo tee x', flags: ['subst', 'redirect', 'stderr_merge', 'multi', 'pipe', 'wrapper', 'outside_path'], parts: 2 }, // prettier-ignore
])('$command has the shape $flags', ({ command, flags, parts }) => {
  const bits = flags.reduce((sum, flag) => sum | shapeFlags[flag], 0)
  // The root ends in a slash here, yet `/work/app` itself must not count as outside.
  expect(commandShape(command, '/work/app/')).toEqual({ flags: bits, parts })
})

test.each([
  { path: '/work/app/src/main.ts', shown: 'src/main.ts' },
  { path: 'C:\\Users\\me\\.agent\\skills\\a.md', shown: '~/.agent/skills/a.md' },
  { path: '/home/me/notes/a.md', shown: '~/notes/a.md' },
  { path: '/home/me/diary.md', shown: null },
  { path: '/work/app/.env.local', shown: null },
  { path: '/work/app/../other/a.ts', shown: null },
  { path: '/work/application/a.ts', shown: null },
])('$path is shown as $shown', ({ path, shown }) => {
  // Only the Windows case has a settings folder, whose last segment, `.agent`, is kept in the
  // shown path.
  const [home, configDir] = path.startsWith('C:') ? ['C:\\Users\\me', 'C:\\Users\\me\\.agent'] : ['/home/me', null]
  expect(relativizeCommandPath(path, '/work/app', { home, dirs: ['notes'], configDir })).toBe(shown)
})
